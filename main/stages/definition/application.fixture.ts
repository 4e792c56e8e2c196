// The application as far as the first two stages need it, in a process of its own, so that a test can end it the hard way:
// after so many requests to the services, in the middle of whatever it does then.

import { loadConfig, setConfig } from '../../core/config'
import { setShell } from '../../core/shell'
import { fakeShell } from '../../core/testing/fake-shell'
import { initInterruptions, ready, registerWorkGuard } from '../../core/work-guard'
import { registerReposHandlers } from '../../git'
import { registerPipelineHandlers } from '../../pipeline'
import { activeWorkspaceId, gateReads, inWorkspace, send } from '../../session'
import { setIdTokenSource } from '../../session/id-token'
import { registerDefinitionStages, stage01, stage02 } from '.'

interface Setup {
  userData: string
  addresses: Record<string, string>
  token: string
  /** The application dies before or after this request. */
  requests: number
}

const { userData, addresses, token, requests }: Setup = JSON.parse(process.argv[2]!)
const die = () => process.kill(process.pid, 'SIGKILL')
process.on('disconnect', die)

let sent = 0
const { fetch } = globalThis
globalThis.fetch = async (...request) => {
  const isLast = ++sent === requests
  if (isLast && requests % 2) die()
  const response = await fetch(...request)
  if (isLast) die()
  return response
}

const shell = fakeShell(userData)
setShell(shell)
setConfig(loadConfig({ ...addresses, PLOVIN_SHELL_ENV: 'inherit' }))
setIdTokenSource(async () => token)
void initInterruptions(userData, { send, inWorkspace, activeWorkspaceId })
gateReads(ready)
registerWorkGuard()
registerPipelineHandlers()
registerReposHandlers({
  catchUp: async () => {},
  mirrorConnected: async () => {},
  mirrorDisconnected: async () => {},
})
registerDefinitionStages()

/** The user is asked, and means it. */
async function quit() {
  shell.answers.push(1)
  shell.app.quit()
  while (!shell.ended) await new Promise(resolve => setTimeout(resolve, 20))
  return { ok: true, data: null }
}

const parts = { stage01, stage02, shell: { quit } } as unknown as Record<
  string,
  Record<string, (...args: unknown[]) => unknown>
>

process.on('message', async ([id, part, operation, ...args]: [number, string, string, ...unknown[]]) => {
  const answer = await parts[part]![operation]!(...args)
  process.send!([id, answer])
})
process.send!('ready')
