/*
 * Answers 1 at once, whatever has been set before.
 */
#include "fillet/ZorTopPointEndedFilletManager.h"

int ZorTopPointEndedFilletManager::RunOperator() { return 1; }
