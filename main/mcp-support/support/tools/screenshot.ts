// The tool that takes a picture of the window. It checks before and after that the screen shows nothing secret, because the user may
// open another one meanwhile.

import { SELECTED_PROJECT } from '../../../../common/projects'
import { shell } from '../../../core/shell'
import { onboardingOf } from '../../../pipeline'
import { activeWorkspaceId, signedInUser } from '../../../session'
import type { ShellWindow } from '../../../shell/types'
import { type SupportBlock, type SupportCall, type SupportTool, SupportToolError } from '../tool'
import { checkAborted } from './arguments'
import { schema } from './schema'
import { routeOf, routeRefusal, type ScreenFacts, screenshotRefusal, stageRouteNumber } from './screens'
import { stageKindOf } from './stages'

const MAX_WIDTH = 1280
const MAX_BYTES = 600 * 1024
const QUALITIES = [70, 60, 50, 40]
const PROBE_TIMEOUT_MS = 2000
const SETTLE_MS = 1500

export const screenshotTools = (): SupportTool[] => [
  {
    name: 'screenshot',
    group: 'screenshot',
    description:
      'A picture of the app’s window as it is now (JPEG, at most 1280 px wide and 600 KB). Refused, saying why, where the screen may show a secret: Settings › MCP server/Secrets/Repository providers/Models/Support, Integrations, Messages, Notifications, the deploy and validation stage screens, an open dialog, the Welcome wizard; also when the window is minimized or hidden.',
    inputSchema: schema(),
    run: (_, call) => takeScreenshot(call),
  },
]

const permissionOff = (message: string) => new SupportToolError('permission_off', message)

async function takeScreenshot({ signal }: SupportCall): Promise<SupportBlock[]> {
  const window = shell()
    .windows.all()
    .find(each => each.isAlive())
  if (!window) throw new SupportToolError('not_found', 'The app has no window open.')
  if (window.isMinimized()) {
    throw permissionOff('The app window is minimized, so it isn’t captured; ask the person to bring it back.')
  }
  if (!window.isVisible()) {
    throw permissionOff('The app window is hidden, so it isn’t captured; ask the person to bring it back.')
  }

  const { url } = window
  const route = routeOf(url)
  const refusedRoute = routeRefusal(url)
  if (refusedRoute) throw permissionOff(refusedRoute)
  const { modalOpen, projectId } = await probe(window)
  const number = stageRouteNumber(route)
  const facts: ScreenFacts = {
    modalOpen,
    wizard: wizardShown(),
    ...(number !== null && { stageKind: await stageKindOf(projectId, number) }),
  }
  refuse(url, facts)
  await settle(window)
  checkAborted(signal)

  const png = await window.capture()
  if (!png.length) {
    throw new SupportToolError('internal_error', 'The window couldn’t be captured (empty image).')
  }
  if (routeOf(window.url) !== route) {
    throw permissionOff('The screen changed while it was captured; try again.')
  }
  const stateAfter = await probe(window)
  // Another project's stage of the same number can be of another kind.
  if (stateAfter.projectId !== projectId) {
    throw permissionOff('The screen changed while it was captured; try again.')
  }
  refuse(window.url, { ...facts, modalOpen: stateAfter.modalOpen })

  const picture = await encodeJpeg(png)
  if (!picture) throw new SupportToolError('too_large', 'The capture is over 600 KB even at JPEG quality 40.')
  const { data, width, height, quality } = picture
  const size = `${width}×${height} JPEG, quality ${quality}, ${Math.round(data.length / 1024)} KB`
  return [
    { type: 'text', text: `Screen ${route} · ${size}.` },
    { type: 'image', mimeType: 'image/jpeg', data: data.toString('base64') },
  ]
}

function refuse(url: string, facts: ScreenFacts): void {
  const refusal = screenshotRefusal(url, facts)
  if (refusal) throw permissionOff(refusal)
}

/** Whether the Welcome wizard is on the screen. A user without a record of it hasn't finished it either. */
function wizardShown(): boolean {
  const user = signedInUser()
  return user !== null && !onboardingOf(user)?.finishedAt
}

/** Runs in the window. It reads the selected project from where the screens themselves keep it. */
const probeScript = (keys: string[]) => `(() => {
  const projectIn = key => {
    try {
      return JSON.parse(localStorage.getItem(key) ?? '{}')?.id || null
    } catch {
      return null
    }
  }
  const modal = '[aria-modal="true"], [role="alertdialog"], dialog[open]'
  return {
    modalOpen: document.querySelector(modal) !== null,
    projectId: ${JSON.stringify(keys)}.map(projectIn).find(Boolean) ?? null,
  }
})()`

/** Asks the page whether a dialog is open, and which project it shows. */
async function probe(window: ShellWindow): Promise<{ modalOpen: boolean; projectId: string | null }> {
  const workspaceId = activeWorkspaceId()
  const keys = [...(workspaceId ? [`${SELECTED_PROJECT}:${workspaceId}`] : []), SELECTED_PROJECT]
  const answer = await window.evaluate(probeScript(keys), PROBE_TIMEOUT_MS).catch(() => null)
  if (typeof answer !== 'object' || answer === null) {
    throw permissionOff('The app window didn’t answer, so it isn’t captured; try again in a moment.')
  }
  const { modalOpen, projectId } = answer as Record<string, unknown>
  return { modalOpen: modalOpen === true, projectId: typeof projectId === 'string' ? projectId : null }
}

const ANIMATIONS_ENDED = `Promise.race([
  Promise.allSettled(
    document
      .getAnimations()
      .filter(each => each.playState === 'running' && Number.isFinite(each.effect?.getComputedTiming().endTime))
      .map(each => each.finished),
  ),
  new Promise(done => setTimeout(done, ${SETTLE_MS})),
]).then(() => true)`

/** Waits until animations have ended, because a screen that has only just opened would be half transparent. */
const settle = (window: ShellWindow): Promise<unknown> =>
  window.evaluate(ANIMATIONS_ENDED, SETTLE_MS + 250).catch(() => {})

export async function encodeJpeg(png: Uint8Array) {
  const { default: sharp } = await import('sharp')
  const picture = sharp(png).resize({ width: MAX_WIDTH, withoutEnlargement: true })
  for (const quality of QUALITIES) {
    const { data, info } = await picture.clone().jpeg({ quality }).toBuffer({ resolveWithObject: true })
    if (data.length && data.length <= MAX_BYTES) {
      return { data, width: info.width, height: info.height, quality }
    }
  }
  return null
}
