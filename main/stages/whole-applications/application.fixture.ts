// The application in a process of its own, as far as the stages need it. With several of these, a test has people on different computers,
// and can kill any of them in the middle of its work.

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
import { registerStages, setTestReporters } from '..'
import { shortenIntervals } from './short-intervals'

export interface Setup {
  userData: string
  addresses: Record<string, string>
  token: string
  /** The folder of the reporters that the products' test runners load. */
  testReporters: string
  /**
   * The moment at which it dies: 1 is right before its first request, 2 right after the answer, 3 before the second request. Null: it
   * lives.
   */
  diesAt: number | null
  /** A regular expression for the requests that count. It is compared with method and path, as "POST /v1/projects". */
  requests: string
}

const { userData, addresses, token, testReporters, diesAt, requests }: Setup = JSON.parse(process.argv[2]!)
const die = () => process.kill(process.pid, 'SIGKILL')
process.on('disconnect', die)
// Another application that takes a run over is noticed within half a second.
shortenIntervals()
// Programs that kill the application from outside find its process by this.
process.env.DYING_APPLICATION = String(process.pid)

let moments = 0
const { fetch } = globalThis
globalThis.fetch = async (...request) => {
  const [url, init] = request
  if (!new RegExp(requests).test(`${init?.method ?? 'GET'} ${new URL(String(url)).pathname}`)) {
    return fetch(...request)
  }
  moments += 2
  const moment = moments
  if (diesAt === moment - 1) die()
  const response = await fetch(...request)
  if (diesAt === moment) die()
  return response
}

const shell = fakeShell(userData)
setShell(shell)
setConfig(loadConfig({ ...addresses, PLOVIN_SHELL_ENV: 'inherit' }))
setIdTokenSource(async () => token)
void initInterruptions(userData, { send, inWorkspace, activeWorkspaceId, tellEnd })
// Runs that an earlier process has left open are closed before anything is read.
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
setTestReporters(testReporters)
registerStages()

/** Quits as a user does: the application asks whether to quit in the middle of the work, and the answer is yes. */
async function quit() {
  shell.answers.push(1)
  shell.app.quit()
  while (!shell.ended) await new Promise(resolve => setTimeout(resolve, 20))
  return { ok: true, data: null }
}

/** Signs somebody in with their token. Null: the session has expired. */
async function signIn(nextToken: string | null) {
  setIdTokenSource(async () => nextToken)
  changeSession()
  return nextToken ? shell.ask('workspace:resolve') : null
}

type Operations = Record<string, (...args: unknown[]) => unknown>

/** Further operations, which other areas add by their names. */
export const laterOperations: Operations = {}

/** `name` is "quit", "sign in", a channel, an operation of a stage as "features.approve", or one of `laterOperations`. */
function carryOut(name: string, args: unknown[]): unknown {
  if (laterOperations[name]) return laterOperations[name](...args)
  if (name === 'quit') return quit()
  if (name === 'sign in') return signIn(args[0] as string | null)
  const [kind, operation] = name.split('.') as [StageKind, string | undefined]
  if (!operation) return shell.ask(name, ...args)
  const driver = driverOf(kind) as Operations | undefined
  return driver?.[operation]?.(...args)
}

process.on('message', async ([id, name, ...args]: [number, string, ...unknown[]]) => {
  const answer = await carryOut(name, args)
  process.send!([id, answer ?? { ok: true, data: null }])
})
// The window asks this first: who is signed in, and in which workspace.
await shell.ask('workspace:resolve')
process.send!('ready')
