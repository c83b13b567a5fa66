#!/bin/sh
# Every line of C in the guide stands in the example that the tests run: guide.sh PROJECT_FOLDER
cd "$1" || exit 1
! sed -n '/^```c$/,/^```$/{/^```/!p}' docs/guide.md | grep -vxFf examples/guide.c
