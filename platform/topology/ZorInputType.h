#pragma once

// How an operator declares an input to AddInputBody and AddInputObject. A record lists those that it modifies apart.
enum ZorInputType { ZorPlainInput = 32, ZorModifiedInput = 33 };
