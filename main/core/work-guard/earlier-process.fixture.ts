// What a start of the application looks like to the next one: it works on a run, with a program that has started a server
// of its own, until the test ends it the hard way.

import { run } from '../process/run'
import { setShell } from '../shell'
import { fakeShell } from '../testing/fake-shell'
import { guardWork, initInterruptions, registerWorkGuard } from '.'

const userData = process.env.USER_DATA!
setShell(fakeShell(userData))
await initInterruptions(userData)
registerWorkGuard()
guardWork(() => [{ projectId: 'prj_1', project: 'Shop', stage: 6, runId: 'run_1', workspaceId: 'wks_1' }])
await run('sh', ['-c', 'setsid sleep 601 & echo $! > "$USER_DATA/server"; sleep 600; true'], {
  endsAll: true,
})
