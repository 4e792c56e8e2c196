// Makes the messages in which a session offers its tools to the server. Only tools of groups that are switched on are offered.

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

/** The first message on a connection. `endsAt` is null until the server has said when the session ends. */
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

/** The tools of the catalog that are defined correctly. None when the catalog can't be made. */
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
