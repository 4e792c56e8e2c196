// Finds out whether this machine can zip and unzip: packages are made with the one, and the test of updates needs both.
// Python does either by itself.

import { spawnSync } from 'node:child_process'

const canRun = (program, flag) => spawnSync(program, [flag], { stdio: 'ignore' }).status === 0

const hasPython = () => canRun('python3', '--version')

export const canPack = () => hasPython() || canRun('zip', '-v')
export const canPackAndUnpack = () => hasPython() || (canRun('zip', '-v') && canRun('unzip', '-v'))
