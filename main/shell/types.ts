// What the rest of the main process knows of the desktop shell. How the window is made stays in this folder.

export type Off = () => void // unsubscribes
export interface Cancel {
  preventDefault(): void
}

export interface ShellOptions {
  name: string // "Plovin Arbenza"; in test mode "plovin-arbenza-test"
  version: string
  packaged: boolean
  testMode: boolean // mock key store
  background: boolean // backgroundWindow of 1.101: no visible window
  debugPort: number | null // test mode only (section 9); null: no port
  userDataDir: string | null // null: the default folder
  browser: string | null // its program; null: search
  openCommand: string // Config.openCommand, macOS
  launchEnv: Record<string, string> // for the programs that open addresses and files
  bridgeScript: string // a classic script that declares `var bridgeScript`, a BridgeScript
  /** How the first window looks. With it the browser starts as soon as it is certain that a window comes. */
  firstWindow?: Pick<WindowOptions, 'width' | 'height'>
  /** The program that the user starts; none: it runs from its sources, and `start` says how. */
  program?: string
  start?: Start
  dialogs?: Dialogs // stand-ins for tests
  keyStore?: KeyStore
}
export interface Start {
  /** Node.js and its script. */
  command: string[]
  /** Settings without which it would be another instance. */
  env: Record<string, string>
}
export type CreateShell = (options: ShellOptions) => Shell // starts no process, writes no file

export interface Shell {
  readonly app: App
  readonly windows: Windows
  readonly bridge: Bridge
  readonly dialogs: Dialogs
  readonly keyStore: KeyStore
  readonly notices: Notices
  readonly power: Power
  readonly system: System
}

export interface App {
  readonly name: string
  readonly version: string
  readonly isPackaged: boolean
  readonly shellVersion: string
  readonly runtimeVersion: string
  readonly exePath: string // what starts the application again
  path(name: 'userData' | 'downloads'): string
  lockInstance(): Promise<boolean> // false: the first instance has been given our command line
  registerScheme(scheme: string): Promise<boolean> // false: the system declined
  isReady(): boolean
  focus(): Promise<void> // take the focus from other applications, as far as the system lets us
  quit(): void // before-quit, close the windows, will-quit, end
  exit(code: number): never // at once, no events
  on(event: 'before-quit', run: (event: Cancel) => void): Off
  on(event: 'second-instance', run: (argv: string[]) => void): Off
  on(event: 'open-url', run: (url: string) => void): Off
  /** `ready` comes once, after the code that first subscribed to it has run; who subscribes later hears of it at once. */
  on(event: 'ready' | 'activate' | 'window-all-closed' | 'will-quit', run: () => void): Off
}

export interface WindowOptions {
  width: number
  height: number
  minWidth: number
  minHeight: number
  background: string // "#RRGGBB"
  files: string // folder of the renderer's built files; index.html is the start page
  devServer: string | null // loaded in place of the files
}
export interface Windows {
  create(options: WindowOptions): ShellWindow // requests made before the page is up are queued
  all(): ShellWindow[] // open ones, oldest first
  focused(): ShellWindow | null
  on(event: 'created', run: (window: ShellWindow) => void): Off
}
export interface ShellWindow {
  readonly id: number // the asking page's identity of "team:viewing"
  readonly url: string // with its "#…" route
  isAlive(): boolean // window open and page not crashed
  isVisible(): boolean
  isMinimized(): boolean
  isFocused(): boolean
  bringForward(): Promise<void> // restore, show, focus
  close(): void
  holdsClose(hold: boolean): void // work is in flight: closing must ask first (section 3)
  push(channel: string, value?: unknown): void // does nothing when not alive
  evaluate(script: string, timeoutMs: number): Promise<unknown> // in the shell's own script world; rejects on timeout
  capture(): Promise<Uint8Array> // PNG of the page; empty when there is none
  on(event: 'close', run: (event: Cancel) => void): Off
  on(event: 'closed', run: () => void): Off
  on(event: 'page', run: (event: PageEvent) => void): Off // for watchRenderer
}
export type PageEvent =
  | { type: 'console'; level: string; text: string; source: string; line: number }
  | { type: 'gone'; reason: string | null; code: number | null }
  | { type: 'unresponsive' | 'responsive' }
  | { type: 'bridge-error'; file: string; error: unknown }
  | { type: 'load-failed'; code: number | null; description: string; url: string; mainFrame: boolean }

export interface Bridge {
  // `from` is the window that asked
  handle(channel: string, run: (from: ShellWindow, ...args: never[]) => unknown): void // one handler a channel
  listen(channel: string, run: (from: ShellWindow, ...args: never[]) => void): void // one-way
  broadcast(channel: string, value?: unknown): void // every live window
}
export interface BridgePort {
  // given to the bridge script, never to the page
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, run: (value: unknown) => void): Off
}
export type BridgeScript = (port: BridgePort, platform: string) => object // the result becomes window.plovin

export interface Filter {
  name: string
  extensions: string[]
}
export interface Dialogs {
  // null or []: cancelled; rejects when none can be shown
  openFiles(
    o: { title?: string; button?: string; multiple?: boolean; filters?: Filter[] },
    parent?: ShellWindow | null,
  ): Promise<string[]>
  chooseFolder(o: { title?: string; button?: string }, parent?: ShellWindow | null): Promise<string | null> // can make a new folder
  save(
    o: { title?: string; button?: string; path: string; filters?: Filter[] },
    parent?: ShellWindow | null,
  ): Promise<string | null>
  warn(
    o: {
      title?: string
      message: string
      detail: string
      buttons: string[]
      cancel: number
      signal?: AbortSignal
    },
    parent?: ShellWindow | null,
  ): Promise<number>
} // `cancel`: default button and answer when dismissed; also when `signal` takes the question back

export interface KeyStore {
  available(): Promise<boolean>
  /** Why it wasn't available the last time: it is there, and nobody unlocked it. */
  isLocked(): boolean
  seal(text: string): Promise<Uint8Array> // rejects when unavailable
  open(sealed: Uint8Array): Promise<string> // rejects when unavailable, damaged or sealed elsewhere
}

export interface Notices {
  isSupported(): boolean
  create(o: { title: string; body: string; silent?: boolean }): Notice
}
export interface Notice {
  show(): void
  on(event: 'click' | 'close', run: () => void): Off
  on(event: 'failed', run: (error?: string) => void): Off
}

export interface Power {
  on(event: 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen', run: () => void): Off
  isIdle(): boolean | null // no input for 300 s; null: can't tell
  keepAwake(): Off // the display may sleep
}

export interface System {
  /** In the system's browser. `secret`: no other user of the computer may see the address. Rejects when refused. */
  openAddress(url: string, options?: { secret?: boolean }): Promise<void>
  reveal(path: string): Promise<void> // selected in the file manager
  openFolder(path: string): Promise<void>
  copyText(text: string): Promise<void>
  isOnline(): boolean
  processes(): Promise<
    {
      pid: number
      type: string
      name: string | null
      cpuPercent: number | null
      workingSetKb: number | null
    }[]
  >
  versions(): { browser: string | null; scriptEngine: string | null }
  locale(): { locale: string | null; systemLocale: string | null; languages: string[] }
}
