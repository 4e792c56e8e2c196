// Reads the design that is open in Figma's desktop application: whether it can be read at all, and a picture of each screen.

import type { ConnectorStatus } from '../../../../../common/connections'
import { readsFigma } from '../../../../agents'
import { OS } from '../../../../core/platform'
import { appStatus, figma } from '../../../../integrations'
import { doubtOf, replaceThumbs } from '../../thumbnails'
import type { ScreensInventory, ShownScreen } from '../records'
import { type ShotLimits, takeShots } from './shots'

/** Figma isn't there, or doesn't show what it should. */
export class FigmaError extends Error {}

type FigmaStatus = Pick<ConnectorStatus, 'app' | 'error' | 'authorized' | 'serverUrl' | 'tools'>

export type FigmaReadiness =
  /** The address of Figma's MCP server. Its tools are in `read` when they only read, and in `blocked` when agents may not call them. */
  | { ok: true; url: string; read: string[]; blocked: string[] }
  /** `reason`: a sentence for the user. */
  | { ok: false; reason: string }

export const figmaReady = async (): Promise<FigmaReadiness> => readinessOf(await appStatus(figma))

export function readinessOf(status: FigmaStatus): FigmaReadiness {
  const toolNames = status.tools.map(({ name }) => name)
  const read = toolNames.filter(readsFigma)
  const reason = whyUnreadable(status, read)
  if (reason) return { ok: false, reason }
  return { ok: true, url: status.serverUrl, read, blocked: toolNames.filter(name => !readsFigma(name)) }
}

function whyUnreadable({ app, error, authorized }: FigmaStatus, readingTools: string[]): string | null {
  if (!app?.installed) return `Figma isn’t installed on ${OS.thisDevice}.`
  if (error !== null) return error
  if (!app.running) return 'Open the file in Figma’s desktop app.'
  if (!authorized) return 'Turn on Figma’s desktop MCP server (Dev Mode → “Enable desktop MCP server”).'
  return readingTools.includes('get_metadata')
    ? null
    : 'Figma’s MCP server has no get_metadata tool. Update Figma.'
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

/** Looks for each listed screen in Figma, and puts their pictures in place of the old ones. */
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
