// Whether this machine can pack an installation, and unpack it again, as the test of updates does.

import { spawnSync } from 'node:child_process'

const runs = (program, flag) => spawnSync(program, [flag], { stdio: 'ignore' }).status === 0

const hasPython = () => runs('python3', '--version')

export const canPack = () => hasPython() || runs('zip', '-v')
export const canZip = () => hasPython() || (runs('zip', '-v') && runs('unzip', '-v'))
