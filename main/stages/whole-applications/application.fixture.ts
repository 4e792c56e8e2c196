// The application as far as its stages need it, in a process of its own: so that a test can have two people on two
// computers, and end either of them the hard way in the middle of whatever it does.

import { loadConfig, setConfig } from '../../core/config'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { setShell } from '../../core/shell'
import { initInterruptions, leaveWork, ready, registerWorkGuard, sessionChanged } from '../../core/work-guard'
import { registerReposHandlers } from '../../git'
import { driverOf, registerPipelineHandlers } from '../../pipeline'
import {
  activeWorkspaceId,
  forgetActiveWorkspace,
  gateReads,
  inWorkspace,
  onAnotherUser,
  onSessionChange,
  registerWorkspaceHandlers,
  send,
  tellEnd,
} from '../../session'
import { sessionChanged as changeSession, setIdTokenSource } from '../../session/id-token'
import type { StageKind } from '../../session/records'
import { registerStages } from '..'
import { signOften } from './signs'

export interface Setup {
  userData: string
  addresses: Record<string, string>
  token: string
  /** The application dies before its so many-th request when the number is odd, right behind the answer when it is even. */
  dies: number | null
  /** Which requests count: "POST /v1/projects". */
  requests: string
}

const { userData, addresses, token, dies, requests }: Setup = JSON.parse(process.argv[2]!)
const die = () => process.kill(process.pid, 'SIGKILL')
process.on('disconnect', die)
signOften()
// For the programs that end the application from outside.
process.env.DYING_APPLICATION = String(process.pid)

let sent = 0
const { fetch } = globalThis
globalThis.fetch = async (...request) => {
  const [url, init] = request
  if (!new RegExp(requests).test(`${init?.method ?? 'GET'} ${new URL(String(url)).pathname}`)) {
    return fetch(...request)
  }
  sent += 2
  const at = sent
  if (dies === at - 1) die()
  const response = await fetch(...request)
  if (dies === at) die()
  return response
}

const shell = fakeShell(userData)
setShell(shell)
setConfig(loadConfig({ ...addresses, PLOVIN_SHELL_ENV: 'inherit' }))
setIdTokenSource(async () => token)
void initInterruptions(userData, { send, inWorkspace, activeWorkspaceId, tellEnd })
gateReads(ready)
onSessionChange(sessionChanged)
onSessionChange(forgetActiveWorkspace)
onAnotherUser(leaveWork)
registerWorkGuard()
registerWorkspaceHandlers()
registerPipelineHandlers()
registerReposHandlers({
  catchUp: async () => {},
  mirrorConnected: async () => {},
  mirrorDisconnected: async () => {},
})
registerStages()

/** The user is asked, and means it. */
async function quit() {
  shell.answers.push(1)
  shell.app.quit()
  while (!shell.ended) await new Promise(resolve => setTimeout(resolve, 20))
  return { ok: true, data: null }
}

/** Without a token: the session has expired. */
async function signIn(next: string | null) {
  setIdTokenSource(async () => next)
  changeSession()
  return next ? shell.ask('workspace:resolve') : null
}

type Operations = Record<string, (...args: unknown[]) => unknown>

/** For the areas that come later: each names its own. */
export const more: Operations = {}

/** "quit", "sign in", a channel, an operation of a stage ("features.approve") or of a later area. */
function carryOut(what: string, args: unknown[]): unknown {
  if (more[what]) return more[what](...args)
  if (what === 'quit') return quit()
  if (what === 'sign in') return signIn(args[0] as string | null)
  const [kind, operation] = what.split('.') as [StageKind, string | undefined]
  if (!operation) return shell.ask(what, ...args)
  const driver = driverOf(kind) as Operations | undefined
  return driver?.[operation]?.(...args)
}

process.on('message', async ([id, what, ...args]: [number, string, ...unknown[]]) => {
  const answer = await carryOut(what, args)
  process.send!([id, answer ?? { ok: true, data: null }])
})
// As the window does first: who is there, and in which workspace.
await shell.ask('workspace:resolve')
process.send!('ready')
