#!/usr/bin/env python3
"""Takes the mean of several trained weights, which often does better on new pictures than the best of them.

    mix.py OUT WEIGHTS WEIGHTS...

WEIGHTS and OUT are .f16 files. They must have one origin: runs that began with train.py --start from the same weights,
and these weights themselves."""
import sys

import numpy as np


def main():
    if len(sys.argv) < 4:
        raise SystemExit(__doc__)
    out, *files = sys.argv[1:]
    np.mean([np.fromfile(file, '<f2').astype(np.float32) for file in files], 0).astype('<f2').tofile(out)


if __name__ == '__main__':
    main()
