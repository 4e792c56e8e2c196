// What a session offers the server: the sound tools of the catalog, and of these what is switched on.

import { isObject } from '../../../common/texts'
import { messageOf } from '../../core/result'
import { shell } from '../../core/shell'
import { logSupport } from './activity'
import { supportTools } from './catalog'
import {
  type CapsFrame,
  type HelloFrame,
  PROTOCOL_VERSION,
  REMOTE_SUPPORT_TTL_MIN,
  type SupportGroups,
  type ToolDescriptor,
} from './protocol'
import type { SupportTool } from './tool'
import { TOOL_NAME } from './tools/arguments'

const MINUTE_MS = 60_000
const LONGEST_TTL_MIN = 240

/** `endsAt` is null until the server has said it. */
export function helloOf(
  { codeHash, endsAt }: { codeHash: string; endsAt: number | null },
  idToken: string,
  offer: Pick<CapsFrame, 'groups' | 'tools'>,
): HelloFrame {
  const minutesLeft = endsAt === null ? REMOTE_SUPPORT_TTL_MIN : Math.ceil((endsAt - Date.now()) / MINUTE_MS)
  const ttlMin = Math.min(Math.max(minutesLeft, 1), LONGEST_TTL_MIN)
  const { platform, arch } = process
  const app = { version: shell().app.version || '0.0.0', platform, arch }
  return { t: 'hello', v: PROTOCOL_VERSION, codeHash, ttlMin, idToken, app, ...offer }
}

/** A catalog that fails offers none. */
export function offeredTools(): SupportTool[] {
  try {
    const names = new Set<string>()
    return supportTools().filter(({ name, run, inputSchema }) => {
      const isSound = TOOL_NAME.test(name) && typeof run === 'function' && isObject(inputSchema)
      if (!isSound || inputSchema.type !== 'object' || names.has(name)) return false
      names.add(name)
      return true
    })
  } catch (error) {
    logSupport(`catalog failed: ${messageOf(error)}`, 'warn')
    return []
  }
}

export const namesOf = (tools: readonly SupportTool[]): string => tools.map(({ name }) => name).join()

export const descriptorsOf = (tools: readonly SupportTool[], groups: SupportGroups): ToolDescriptor[] =>
  tools
    .filter(({ group }) => groups[group])
    .map(({ name, group, description, inputSchema }) => ({ name, group, description, inputSchema }))
