#pragma once

// How an operator declares an input to AddInputBody and AddInputObject. Records list the modified ones apart from the others.
enum ZorInputType { ZorPlainInput = 32, ZorModifiedInput = 33 };
