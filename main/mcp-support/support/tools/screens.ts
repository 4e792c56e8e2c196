// Knows the screens of which support never gets a picture, because they may show secrets or private messages.

import { traitsOf } from '../../../../common/stage-kinds'
import { decoded } from '../../../../common/texts'
import type { StageKind } from '../../../session/records'

const SENSITIVE_ROUTES: [prefix: string, reason: string][] = [
  ['/settings/mcp-server', 'Settings › MCP server shows the local bearer token in clear'],
  ['/settings/secrets', 'Settings › Secrets shows vault values'],
  [
    '/settings/repositories',
    'Settings › Repository providers shows the GitHub sign-in code and the SSH server',
  ],
  ['/settings/models', 'Settings › Models has the Ollama API key setup'],
  ['/settings/support', 'Settings › Support shows this session’s code'],
  ['/integrations', 'Integrations shows tool tokens and passwords'],
  ['/team/messages', 'Messages shows what teammates write to each other'],
  ['/notifications', 'Notifications shows what teammates write to each other'],
]

export interface ScreenFacts {
  modalOpen: boolean
  wizard: boolean
  /** The kind of the stage on the screen. Null when it is a stage, but nobody can tell of which kind. */
  stageKind?: StageKind | null
}

/** The screen's route in one spelling: "/settings/secrets" for "…#/Settings//secrets/?tab=1". */
export function routeOf(url: string): string {
  const fragment = url.includes('#') ? url.slice(url.indexOf('#') + 1) : ''
  const path = decoded(fragment.replace(/\?.*$/s, ''))
  return `/${path}`
    .replaceAll('\\', '/')
    .replace(/\/+/g, '/')
    .replace(/(?<=.)\/$/, '')
    .toLowerCase()
}

export function stageRouteNumber(route: string): number | null {
  const number = /^\/pipeline\/stage\/(\d{1,3})(?:\/|$)/.exec(route)?.[1]
  return number ? Number(number) : null
}

export function routeRefusal(url: string): string | null {
  const route = routeOf(url)
  const sensitiveRoute = SENSITIVE_ROUTES.find(
    ([prefix]) => route === prefix || route.startsWith(`${prefix}/`),
  )
  return sensitiveRoute ? `${sensitiveRoute[1]}; ask the person to open another screen first.` : null
}

/** Why no picture may be taken now, in a sentence. Null when one may be taken. */
export function screenshotRefusal(url: string, { modalOpen, wizard, stageKind }: ScreenFacts): string | null {
  const refusal = routeRefusal(url)
  if (refusal) return refusal
  if (wizard) {
    return 'The Welcome wizard is on screen (it signs in to integrations); ask the person to finish or skip it first.'
  }
  if (modalOpen) {
    return 'A dialog is open in the app (it may show a token or a password); ask the person to close it first.'
  }
  if (stageRouteNumber(routeOf(url)) === null) return null
  const traits = traitsOf(stageKind)
  if (!traits) {
    return 'Couldn’t tell which stage is on screen, so it isn’t captured; ask the person to open another screen.'
  }
  return traits.showsSecrets
    ? `This stage’s screen (${stageKind}) shows environment variables or a test account; use stage_state instead, or ask the person to open another screen.`
    : null
}
