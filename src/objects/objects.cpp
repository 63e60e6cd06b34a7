#include "objects/objects.h"

void internals_initclass()
{
}
