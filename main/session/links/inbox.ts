// Receives the links that open the application, wherever they come from, and keeps the last one of each kind until
// the window takes it. One running instance receives them all.

import { DeepLinksChannels } from '../../core/bridge/deep-links'
import { handle, push } from '../../core/bridge/handlers'
import { config } from '../../core/config'
import { LINK_SCHEME } from '../../core/ecosystem'
import { shell } from '../../core/shell'
import { type DeepLink, type InviteLink, parseDeepLink, type RunLink } from './parse'

/** The last link of each kind that no window has taken yet. */
const pending: { invite: InviteLink | null; run: RunLink | null } = { invite: null, run: null }
let showWindow: () => unknown = () => {}

/**
 * False when another instance runs already: it has been given our command line, and this process must quit.
 * `show` brings the window forward, or makes one when that is possible by then.
 */
export async function initDeepLinks(show: () => unknown): Promise<boolean> {
  const { app } = shell()
  const { singleInstance, testMode } = config()
  if ((singleInstance || app.isPackaged) && !(await app.lockInstance())) return false
  showWindow = show
  if (!testMode) void registerProtocol()
  app.on('open-url', receive)
  app.on('second-instance', argv => {
    const link = linkInArgv(argv)
    if (!link || !receive(link)) void bringForward()
  })
  const link = linkInArgv(process.argv)
  if (link) receive(link)
  return true
}

export function registerDeepLinkHandlers(): void {
  handle(DeepLinksChannels.takeInvite, () => {
    const link = pending.invite
    pending.invite = null
    return link
  })
  handle(DeepLinksChannels.takeRun, () => {
    const link = pending.run
    pending.run = null
    return link
  })
}

/** Whether the link was one of ours. */
function receive(raw: string): boolean {
  const parsed = parseDeepLink(raw)
  if (!parsed.ok) {
    log(`Ignored a ${LINK_SCHEME}: link (${parsed.reason}).`)
    return false
  }
  keep(parsed)
  void bringForward(parsed.kind)
  return true
}

/** Keeps the link for a window that isn't there yet, and tells those that are. */
function keep(parsed: DeepLink): void {
  if (parsed.kind === 'invite') {
    pending.invite = parsed.link
    push(DeepLinksChannels.invite, parsed.link)
  } else {
    pending.run = parsed.link
    push(DeepLinksChannels.run, parsed.link)
  }
}

async function bringForward(kind?: DeepLink['kind']): Promise<void> {
  try {
    await showWindow()
  } catch (error) {
    const failure = kind
      ? `Couldn’t hand the ${kind} link to the window yet`
      : 'Couldn’t bring the window forward'
    log(`${failure}: ${(error as Error).message}`)
  }
}

const linkInArgv = (argv: readonly unknown[]): string | undefined =>
  argv.find(
    (argument): argument is string =>
      typeof argument === 'string' && argument.toLowerCase().startsWith(`${LINK_SCHEME}:`),
  )

async function registerProtocol(): Promise<void> {
  try {
    const isRegistered = await shell().app.registerScheme(LINK_SCHEME)
    if (!isRegistered) log(`the system didn’t make this app the handler of ${LINK_SCHEME}: links.`)
  } catch (error) {
    log(`couldn’t register the ${LINK_SCHEME}: scheme: ${(error as Error).message}`)
  }
}

const log = (message: string) => console.debug(`[plovin] deep links: ${message}`)
