/** What a tool’s state means for the pipeline. */
import type { OllamaAccess } from '../../../common/connections'
import { capitalized, counted, formatDate, formatReset, OS, pad2 } from '../../ui/format'
import type { NoticeTone } from '../../ui/kit'
import { type IntegrationRow, stagesProse, unusedTool, withoutTool } from '../catalog'

interface StatusAlert {
  tone: NoticeTone
  title: string
  body: string
}

const DAY_MS = 86_400_000

/** `lastCheck`: why the newest test failed. */
export function alertContent(
  row: IntegrationRow,
  lastCheck: string | null,
  ollama?: Pick<OllamaAccess, 'primary' | 'fallback'>,
  now = Date.now(),
): StatusAlert | null {
  const { name, status, stagesUsed } = row
  const Stages = capitalized(stagesProse(stagesUsed))
  const reason = lastCheck ? `${lastCheck} ` : ''
  if (status === 'connected') return null
  if (row.provider) return providerAlert(row, reason, ollama)
  if (status === 'token_expiring') return expiryAlert(row, now)
  if (status === 'unreachable') {
    const restored = 'the connection is restored'
    const consequence = stagesUsed.length
      ? withoutTool(row, restored)
      : `Notifications are paused until ${restored}.`
    return { tone: 'danger', title: 'Unreachable', body: reason + consequence }
  }
  return { tone: 'info', title: 'Not connected', body: missing() }

  function missing() {
    if (row.fallback) {
      return `${Stages} run on ${name} with Plovin Platform models whenever Claude Code isn’t connected. Connecting it here checks it from ${OS.thisDevice}.`
    }
    return stagesUsed.length
      ? unusedTool(row, `${name} is connected`)
      : `Stages don’t wait on ${name}; it sends notifications once it’s connected.`
  }
}

function expiryAlert({ tokenExpiry, stagesUsed }: IntegrationRow, now: number): StatusAlert {
  const days = Math.max(0, Math.ceil((Date.parse(tokenExpiry ?? '') - now) / DAY_MS))
  const what = stagesUsed.length
    ? `Stage ${pad2(Math.min(...stagesUsed))} will fail`
    : 'Notifications will stop'
  const when = tokenExpiry ? ` on ${formatDate(tokenExpiry)}` : ''
  const deploys = stagesUsed.length > 0 && stagesUsed.every(stage => stage === 8 || stage === 10)
  return {
    tone: 'warning',
    title: tokenExpiry ? `Token expires in ${counted(days, 'day')}` : 'Token expiring',
    body: `${what}${when} unless the token is rotated. ${deploys ? 'Deploys' : 'Runs'} already in flight are not affected.`,
  }
}

/** The workspace has the program as connected, but each computer signs in by itself. */
export const lackingHere = (name: string): StatusAlert => ({
  tone: 'warning',
  title: `Not ready on ${OS.thisDevice}`,
  body: `The workspace has ${name} as connected, but stages that run here can’t use it before the steps below are done.`,
})

/** Stages that have stopped there send their user here. */
export const overLimit = (until: string): StatusAlert => ({
  tone: 'warning',
  title: `Over its usage limit until ${formatReset(until)}`,
  body: 'Run the test prompt to see whether it answers again. Until then, another connected agent takes over where it can.',
})

/** Told of a tool that only serves models to another one. */
function providerAlert(
  { name, status }: IntegrationRow,
  reason: string,
  ollama: Parameters<typeof alertContent>[2],
): StatusAlert {
  if (status === 'disconnected') {
    return {
      tone: 'info',
      title: 'Not connected',
      body: `OpenCode runs on the Plovin Platform. Connect ${name} to run it on open models from ${OS.thisDevice} instead, or to stand in when the Plovin Platform can’t.`,
    }
  }
  const [tone, title] =
    status === 'unreachable'
      ? (['danger', 'Unreachable'] as const)
      : (['warning', 'Needs attention'] as const)
  return { tone, title, body: reason + whileAway(ollama) }
}

function whileAway(ollama: Parameters<typeof alertContent>[2]): string {
  if (!ollama) return 'OpenCode’s turns can’t use it until it answers again.'
  if (ollama.primary !== 'ollama') return 'It can’t stand in for the Plovin Platform until it answers again.'
  return ollama.fallback
    ? 'OpenCode’s turns run on the Plovin Platform until it answers again.'
    : 'OpenCode’s turns fail until it answers again — or turn on the fallback to the Plovin Platform below.'
}
