// What the rest of the main process knows of the desktop shell. How the window is made stays in this folder.

/** Ends what the function that gave it has begun, as a subscription. */
export type Off = () => void

/** An event that its listeners can keep from having its consequences. */
export interface Cancel {
  preventDefault(): void
}

export interface ShellOptions {
  /** "Plovin Arbenza"; in test mode "plovin-arbenza-test". */
  name: string
  version: string
  packaged: boolean
  /** The key store is a stand-in, `debugPort` counts, and the computer always seems to be online. */
  testMode: boolean
  /** No window appears on a screen. */
  background: boolean
  /** Where tests reach the browser. Null: no port is open. */
  debugPort: number | null
  /** Null: the default folder. */
  userDataDir: string | null
  /** The browser's program. Null: an installed one is looked for. */
  browser: string | null
  /** On macOS: the program that opens addresses, files and folders. */
  openCommand: string
  /** The environment of programs that open addresses and files. */
  launchEnv: Record<string, string>
  /** A classic script that declares `var bridgeScript`, a `BridgeScript`. */
  bridgeScript: string
  /** The size of the first window. With it the browser starts as soon as it is certain that a window comes. */
  firstWindow?: Pick<WindowOptions, 'width' | 'height'>
  /** The program that the user starts. Left out when the application runs from its sources: then `start` says how. */
  program?: string
  start?: Start
  /** A stand-in for tests. */
  dialogs?: Dialogs
  /** A stand-in for tests. */
  keyStore?: KeyStore
}

/** How the application is started from its sources. */
export interface Start {
  /** Node.js and its script. */
  command: string[]
  /** Settings without which it would be another instance. */
  env: Record<string, string>
}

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
  /** The program that starts the application again. */
  readonly exePath: string
  path(name: 'userData' | 'downloads'): string
  /** False: another instance runs, and has been given our command line. */
  lockInstance(): Promise<boolean>
  /** Has the system open links of this scheme with the application. False: the system declined. */
  registerScheme(scheme: string): Promise<boolean>
  isReady(): boolean
  /** Takes the focus from other applications, as far as the system lets us. */
  focus(): Promise<void>
  /** Asks with `before-quit` and closes the windows; then comes `will-quit`, and the end. */
  quit(): void
  /** Ends at once, without any event. */
  exit(code: number): never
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
  /** As "#RRGGBB". */
  background: string
  /** The folder of the screens' built files. `index.html` is the first page. */
  files: string
  /** The development server's address, which is loaded in place of the files. */
  devServer: string | null
}

export interface Windows {
  /** Scripts that are to be evaluated before the page is there wait for it. */
  create(options: WindowOptions): ShellWindow
  /** The open ones, the oldest first. */
  all(): ShellWindow[]
  focused(): ShellWindow | null
  on(event: 'created', run: (window: ShellWindow) => void): Off
}

export interface ShellWindow {
  readonly id: number
  /** With its "#…" route. */
  readonly url: string
  /** The window is open, and its page hasn't crashed. */
  isAlive(): boolean
  isVisible(): boolean
  isMinimized(): boolean
  isFocused(): boolean
  /** Restores the window, shows it, and gives it the focus. */
  bringForward(): Promise<void>
  close(): void
  /** With true, work is in flight: closing has to ask first. */
  holdsClose(hold: boolean): void
  /** Does nothing when the window isn't alive. */
  push(channel: string, value?: unknown): void
  /** Runs a script in the shell's own script world. Rejects when it takes longer. */
  evaluate(script: string, timeoutMs: number): Promise<unknown>
  /** The page as a PNG; empty when there is no page. */
  capture(): Promise<Uint8Array>
  on(event: 'close', run: (event: Cancel) => void): Off
  on(event: 'closed', run: () => void): Off
  /** What goes wrong in the page, for the application's diagnostics. */
  on(event: 'page', run: (event: PageEvent) => void): Off
}

export type PageEvent =
  | { type: 'console'; level: string; text: string; source: string; line: number }
  | { type: 'gone'; reason: string | null; code: number | null }
  | { type: 'unresponsive' | 'responsive' }
  | { type: 'bridge-error'; file: string; error: unknown }
  | { type: 'load-failed'; code: number | null; description: string; url: string; mainFrame: boolean }

/** The main process's side of the bridge. `from` is the window that asked. */
export interface Bridge {
  /** Answers the requests on a channel. A second handler for it is refused. */
  handle(channel: string, run: (from: ShellWindow, ...args: never[]) => unknown): void
  /** Hears the messages on a channel, which expect no answer. */
  listen(channel: string, run: (from: ShellWindow, ...args: never[]) => void): void
  /** Pushes a value to every window that is alive. */
  broadcast(channel: string, value?: unknown): void
}

/** The page's side of the bridge. The bridge script gets it, and the page's own scripts never do. */
export interface BridgePort {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, run: (value: unknown) => void): Off
}

/** What it answers becomes `window.plovin`. */
export type BridgeScript = (port: BridgePort, platform: string) => object

export interface Filter {
  name: string
  extensions: string[]
}

/** Whoever dismisses a file dialog answers null, or an empty list. All of them reject when no dialog can be shown. */
export interface Dialogs {
  openFiles(
    options: { title?: string; button?: string; multiple?: boolean; filters?: Filter[] },
    parent?: ShellWindow | null,
  ): Promise<string[]>
  /** The user can also make a new folder. */
  chooseFolder(
    options: { title?: string; button?: string },
    parent?: ShellWindow | null,
  ): Promise<string | null>
  save(
    options: { title?: string; button?: string; path: string; filters?: Filter[] },
    parent?: ShellWindow | null,
  ): Promise<string | null>
  /** The index of the chosen button. */
  warn(
    options: {
      title?: string
      message: string
      detail: string
      buttons: string[]
      /** The button that has the focus, and that counts when the question is dismissed or taken back. */
      cancel: number
      /** Takes the question back. */
      signal?: AbortSignal
    },
    parent?: ShellWindow | null,
  ): Promise<number>
}

export interface KeyStore {
  available(): Promise<boolean>
  /** Why it wasn't available the last time: it is there, and nobody unlocked it. */
  isLocked(): boolean
  /** Rejects when the store isn't available. */
  seal(text: string): Promise<Uint8Array>
  /** Rejects when the store isn't available, and when the bytes are damaged or were sealed elsewhere. */
  open(sealed: Uint8Array): Promise<string>
}

export interface Notices {
  isSupported(): boolean
  create(options: { title: string; body: string; silent?: boolean }): Notice
}

export interface Notice {
  show(): void
  on(event: 'click' | 'close', run: () => void): Off
  on(event: 'failed', run: (error?: string) => void): Off
}

export interface Power {
  on(event: 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen', run: () => void): Off
  /** True after five minutes without any input; null when that can't be told. */
  isIdle(): boolean | null
  /** Until it is ended, the computer doesn't sleep, although its display may. */
  keepAwake(): Off
}

export interface System {
  /** In the user's usual browser. `secret`: no other user of the computer may see the address. Rejects when refused. */
  openAddress(url: string, options?: { secret?: boolean }): Promise<void>
  /** Shows the file in the file manager. */
  reveal(path: string): Promise<void>
  openFolder(path: string): Promise<void>
  copyText(text: string): Promise<void>
  isOnline(): boolean
  /** The browser's processes. */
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
