// Describes the desktop applications that have an MCP server of their own: Pen.dev and Figma.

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
  /** The name by which macOS finds an application. Without one, it is found by its path. */
  bundleId?: string
  app: DesktopApp
  downloadUrl: string
}

export interface McpApp extends LocalApp {
  toolId: ServiceId
  bundleId: string
  readonly server: StdioServer | HttpServer
  /** A question that changes nothing, and that the server can only answer when the application is open and signed in. */
  probe?: {
    tool: string
    /** Matches the answer of an application that has no document open. */
    idle: RegExp
    /** Reads the path of the open document from the answer. */
    document(answer: string): string | null
  }
  /** The e-mail address of whoever is signed in to the application. Null: nobody knows. */
  readAccount?(): Promise<string | null>
}

/** An MCP server that is a program within the application. */
export interface StdioServer {
  transport: 'stdio'
  /** The program's folder, below the application's resources. */
  dir: string
  /** How the program's name begins. The processor follows: "mcp-server-linux-x64". */
  prefix: string
  args: string[]
  /** What the program prints once it is connected to the application. */
  ready: RegExp
}

/** An MCP server that listens at an address on this machine, once the user has switched it on in the application. */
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
