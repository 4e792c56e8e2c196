/** The alert at the top of a tool’s drawer: what its state means for the stages that use it. */
import type { OllamaAccess } from '../../../common/connections'
import { capitalized, counted, formatDate, formatReset, OS, pad2 } from '../../ui/format'
import type { NoticeTone } from '../../ui/kit'
import { type IntegrationRow, stagesProse, unusedTool, withoutTool } from '../catalog'

/** Whether OpenCode gets its models from Ollama or the Plovin Platform, and whether the other stands in. */
type ModelPlan = Pick<OllamaAccess, 'primary' | 'fallback'>

interface StatusAlert {
  tone: NoticeTone
  title: string
  body: string
}

const DAY_MS = 86_400_000

/** Null for a connected tool. `lastFailure` is why the newest test failed, if it did. */
export function alertContent(
  row: IntegrationRow,
  lastFailure: string | null,
  ollama?: ModelPlan,
  now = Date.now(),
): StatusAlert | null {
  const { status, stagesUsed } = row
  if (status === 'connected') return null

  const reason = lastFailure ? `${lastFailure} ` : ''
  if (row.provider) return providerAlert(row, reason, ollama)
  if (status === 'token_expiring') return expiryAlert(row, now)
  if (status === 'unreachable') {
    const restored = 'the connection is restored'
    const consequence = stagesUsed.length
      ? withoutTool(row, restored)
      : `Notifications are paused until ${restored}.`
    return { tone: 'danger', title: 'Unreachable', body: reason + consequence }
  }
  return { tone: 'info', title: 'Not connected', body: withoutConnection(row) }
}

function withoutConnection(row: IntegrationRow): string {
  const { name, stagesUsed } = row
  if (row.fallback) {
    return `${capitalized(stagesProse(stagesUsed))} run on ${name} with Plovin Platform models whenever Claude Code isn’t connected. Connecting it here checks it from ${OS.thisDevice}.`
  }
  return stagesUsed.length
    ? unusedTool(row, `${name} is connected`)
    : `Stages don’t wait on ${name}; it sends notifications once it’s connected.`
}

function expiryAlert({ tokenExpiry, stagesUsed, deploysOnly }: IntegrationRow, now: number): StatusAlert {
  const timeLeft = tokenExpiry ? Date.parse(tokenExpiry) - now : null
  const inFlight = `${deploysOnly ? 'Deploys' : 'Runs'} already in flight are not affected.`
  if (timeLeft !== null && timeLeft <= 0) {
    const consequence = stagesUsed.length
      ? `${capitalized(stagesProse(stagesUsed))} can’t use it`
      : 'Notifications are paused'
    return {
      tone: 'danger',
      title: `Token expired on ${formatDate(tokenExpiry)}`,
      body: `${consequence} until the token is rotated.`,
    }
  }
  const consequence = stagesUsed.length
    ? `Stage ${pad2(Math.min(...stagesUsed))} will fail`
    : 'Notifications will stop'
  const when = tokenExpiry ? ` on ${formatDate(tokenExpiry)}` : ''
  return {
    tone: 'warning',
    title:
      timeLeft === null
        ? 'Token expiring'
        : `Token expires in ${counted(Math.ceil(timeLeft / DAY_MS), 'day')}`,
    body: `${consequence}${when} unless the token is rotated. ${inFlight}`,
  }
}

/** For a program that the workspace has as connected, but that isn't installed or signed in on this computer. */
export const lackingHere = (name: string): StatusAlert => ({
  tone: 'warning',
  title: `Not ready on ${OS.thisDevice}`,
  body: `The workspace has ${name} as connected, but stages that run here can’t use it before the steps below are done.`,
})

/** For a coding agent that has reached its usage limit. Stages that stopped for that send the user here. */
export const overLimit = (until: string): StatusAlert => ({
  tone: 'warning',
  title: `Over its usage limit until ${formatReset(until)}`,
  body: 'Run the test prompt to see whether it answers again. Until then, another connected agent takes over where it can.',
})

/** For a tool that no stage calls: it only serves models to OpenCode. */
function providerAlert(
  { name, status }: IntegrationRow,
  reason: string,
  ollama: ModelPlan | undefined,
): StatusAlert {
  if (status === 'disconnected') {
    return {
      tone: 'info',
      title: 'Not connected',
      body: `OpenCode runs on the Plovin Platform. Connect ${name} to run it on open models from ${OS.thisDevice} instead, or to stand in when the Plovin Platform can’t.`,
    }
  }
  const body = reason + withoutOllama(ollama)
  return status === 'unreachable'
    ? { tone: 'danger', title: 'Unreachable', body }
    : { tone: 'warning', title: 'Needs attention', body }
}

function withoutOllama(ollama: ModelPlan | undefined): string {
  if (!ollama) return 'OpenCode’s turns can’t use it until it answers again.'
  if (ollama.primary !== 'ollama') return 'It can’t stand in for the Plovin Platform until it answers again.'
  return ollama.fallback
    ? 'OpenCode’s turns run on the Plovin Platform until it answers again.'
    : 'OpenCode’s turns fail until it answers again — or turn on the fallback to the Plovin Platform below.'
}
