// What a start of the application looks like to the next one: it dies the hard way in the very moment in which it has begun
// to work on a run, with a program that has started a server of its own.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fakeShell } from '../for-tests/fake-shell'
import { run } from '../process/run'
import { setShell } from '../shell'
import { guardWork, initInterruptions, noteWork, registerWorkGuard } from '.'

const userData = process.env.USER_DATA!
setShell(fakeShell(userData))
await initInterruptions(userData)
registerWorkGuard()
guardWork(() => [{ projectId: 'prj_1', project: 'Shop', stage: 6, runId: 'run_1', workspaceId: 'wks_1' }])
noteWork()
const script =
  'echo $$ > "$USER_DATA/child"; setsid sleep 601 & echo $! > "$USER_DATA/server"; sleep 600; true'
void run('sh', ['-c', script], { endsAll: true })
// Nothing else can happen meanwhile.
while (!existsSync(join(userData, 'server')));
process.kill(process.pid, 'SIGKILL')
