// The desktop applications that have an MCP server of their own.

import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { objectIn } from '../../../common/json'
import type { ServiceId } from '../../../common/tools'
import { type DesktopApp, FIGMA, nativePath, PEN } from '../../core/apps'
import { config } from '../../core/config'
import { type Family, OS } from '../../core/platform'

export interface LocalApp {
  appName: string
  /** Without one, macOS knows it by its place. */
  bundleId?: string
  app: DesktopApp
  downloadUrl: string
}

export interface McpApp extends LocalApp {
  toolId: ServiceId
  bundleId: string
  readonly server: StdioServer | HttpServer
  /** A harmless question that only a running and signed-in application answers. */
  probe?: {
    tool: string
    /** The answer of an application without an open document. */
    idle: RegExp
    /** The path of the document that is open. */
    document(answer: string): string | null
  }
  readAccount?(): Promise<string | null>
}

/** A program that lies inside the application. */
export interface StdioServer {
  transport: 'stdio'
  /** Below the application's own files. */
  dir: string
  /** How the program's name begins; the processor follows. */
  prefix: string
  args: string[]
  /** What it says when the application has taken it in. */
  ready: RegExp
}

/** An address on this machine that the user switches on. */
interface HttpServer {
  transport: 'http'
  url: string
  switchHint: string
}

const SYSTEM_WORD: Record<Family, string> = { mac: 'darwin', windows: 'windows', linux: 'linux' }

export const penDev: McpApp & { server: StdioServer } = {
  toolId: 'pen_dev',
  appName: 'Pen.dev',
  bundleId: 'dev.pencil.desktop',
  app: PEN,
  server: {
    transport: 'stdio',
    dir: join('app.asar.unpacked', 'out'),
    prefix: `mcp-server-${SYSTEM_WORD[OS.family]}-`,
    args: ['--app', 'desktop', '--agent', 'plovinArbenza'],
    ready: /received client ID/i,
  },
  probe: {
    tool: 'get_app_state',
    idle: /needs to be open in the editor/i,
    document(answer) {
      const path = /Currently active canvas editor:\s*`([^`]+)`/.exec(answer)?.[1]
      return path ? nativePath(path, OS.family) : null
    },
  },
  async readAccount() {
    const session = join(homedir(), '.pencil', 'session-desktop.json')
    const { email } = (objectIn(await readFile(session, 'utf8').catch(() => '')) ?? {}) as { email?: unknown }
    return typeof email === 'string' ? email : null
  },
  downloadUrl: 'https://pen.dev/downloads',
}

export const figma: McpApp & { server: HttpServer } = {
  toolId: 'figma',
  appName: 'Figma',
  bundleId: 'com.figma.Desktop',
  app: FIGMA,
  get server(): HttpServer {
    return {
      transport: 'http',
      url: config().figmaMcpUrl,
      switchHint:
        'In a Design file, switch to Dev Mode (Shift+D) and click “Enable desktop MCP server” in the inspect panel. Needs a Dev or Full seat on a paid plan.',
    }
  },
  downloadUrl: 'https://www.figma.com/downloads/',
}
