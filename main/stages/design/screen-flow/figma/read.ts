// Reads the design that is open in Figma's desktop application: whether it can be read at all, and a picture of each screen.

import { readsFigma } from '../../../../agents'
import { OS } from '../../../../core/platform'
import { appStatus, figma } from '../../../../integrations'
import { doubtOf, replaceThumbs } from '../../thumbnails'
import type { ScreensInventory, ShownScreen } from '../records'
import { type ShotLimits, takeShots } from './shots'

/** Figma isn't there, or doesn't show what it should. */
export class FigmaError extends Error {}

type FigmaStatus = Pick<
  Awaited<ReturnType<typeof appStatus>>,
  'app' | 'error' | 'authorized' | 'serverUrl' | 'tools'
>

export type FigmaReadiness =
  /** `blocked`: what an agent may not call there. */
  | { ok: true; url: string; read: string[]; blocked: string[] }
  /** In a sentence for the user. */
  | { ok: false; reason: string }

export const figmaReady = async (): Promise<FigmaReadiness> => readinessOf(await appStatus(figma))

export function readinessOf({ app, error, authorized, serverUrl, tools }: FigmaStatus): FigmaReadiness {
  const names = tools.map(({ name }) => name)
  const read = names.filter(readsFigma)
  const reason = !app?.installed
    ? `Figma isn’t installed on ${OS.thisDevice}.`
    : (error ??
      (!app.running
        ? 'Open the file in Figma’s desktop app.'
        : !authorized
          ? 'Turn on Figma’s desktop MCP server (Dev Mode → “Enable desktop MCP server”).'
          : !read.includes('get_metadata') && 'Figma’s MCP server has no get_metadata tool. Update Figma.'))
  if (reason) return { ok: false, reason }
  return { ok: true, url: serverUrl, read, blocked: names.filter(name => !readsFigma(name)) }
}

/** Rejects when Figma can't be read, or is closed meanwhile: the pictures stay as they were then. */
export async function readBackFigma(
  checkout: string,
  inventory: ScreensInventory,
  signal?: AbortSignal,
): Promise<ScreensInventory<ShownScreen>> {
  const ready = await figmaReady()
  if (!ready.ok) throw new Error(ready.reason)
  return readScreens(ready.url, checkout, inventory, { signal })
}

export async function readScreens(
  url: string,
  checkout: string,
  inventory: ScreensInventory,
  limits: ShotLimits = {},
): Promise<ScreensInventory<ShownScreen>> {
  const nodes = [...new Set(inventory.screens.map(({ nodeId }) => nodeId))]
  const shots = await takeShots(url, nodes, limits)
  const pictures = [...shots].flatMap(([node, { picture }]): [string, Uint8Array][] =>
    picture ? [[thumbFile(node), picture.png]] : [],
  )
  await replaceThumbs(checkout, new Map(pictures))
  const screens = inventory.screens.map(screen => {
    const { found, picture } = shots.get(screen.nodeId)!
    const size = { width: picture?.width ?? null, height: picture?.height ?? null }
    return { ...screen, found, ...size, ...(found && doubtOf(picture)) }
  })
  return { ...inventory, screens }
}

/** "12:34" has its picture in "12_34.png". */
export const thumbFile = (nodeId: string): string => `${nodeId.replace(/[^\w-]/g, '_')}.png`
