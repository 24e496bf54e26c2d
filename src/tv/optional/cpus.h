// How many processor cores the device has.
#pragma once

namespace tv {

int getNumberOfCPUs();
// How many CPUs a kernel list such as "0-3,6" names; at least 1.
int countCpus(const char* list);

}  // namespace tv
