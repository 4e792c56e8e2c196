// What the shell asks of the system around it: opening addresses and files, and facts about the machine.

import { existsSync, statSync } from 'node:fs'
import { networkInterfaces } from 'node:os'
import { dirname, win32 } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Browser } from './browser/browser'
import { privatePage } from './private-page'
import { type Command, handOver, run } from './run'
import type { ShellWindow, System } from './types'
import { usualInstance } from './usual-browser'
import type { PageReport } from './window/page'

interface SystemOptions {
  browser: Browser
  /** The program that draws the windows. */
  browserProgram(): string
  testMode: boolean
  /** On macOS: the program that opens addresses, files and folders. */
  openCommand: string
  /** The environment of programs that open addresses and files. */
  launchEnv: Record<string, string>
  /** The window whose page writes to the clipboard. */
  anyWindow(): ShellWindow | null
  /** The listener hears what the windows' pages tell of themselves. */
  onReport(listener: (facts: PageReport) => void): void
}

/** Addresses with any other scheme could start another program or reach another machine's files. */
const SAFE_SCHEMES = ['http:', 'https:', 'mailto:']

export function isSafeAddress(url: string): boolean {
  return URL.canParse(url) && SAFE_SCHEMES.includes(new URL(url).protocol)
}

const system32 = (program: string) => win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', program)

/** Opens `target`, which is an address, a file or a folder, with the program that the user has chosen for it. */
export function openCommandFor(platform: string, openCommand: string, target: string): Command {
  if (platform === 'darwin') return { program: openCommand, args: [target] }
  if (platform === 'win32') {
    return { program: system32('rundll32.exe'), args: ['url.dll,FileProtocolHandler', target] }
  }
  return { program: 'xdg-open', args: [target] }
}

/** The commands that show a file in its folder; the next is tried when one fails. */
export function revealCommands(platform: string, openCommand: string, path: string): Command[] {
  if (platform === 'darwin') return [{ program: openCommand, args: ['-R', path] }]
  if (platform === 'win32') {
    return [
      // With quotes around the whole argument it shows another folder.
      { program: win32.join(system32('..'), 'explorer.exe'), args: [`/select,"${path}"`], isQuoted: true },
    ]
  }
  const file = pathToFileURL(path).href.replaceAll("'", '%27')
  const manager = 'org.freedesktop.FileManager1'
  return [
    {
      program: 'gdbus',
      args: [
        'call',
        '--session',
        '--timeout',
        '5',
        '--dest',
        manager,
        '--object-path',
        '/org/freedesktop/FileManager1',
        '--method',
        `${manager}.ShowItems`,
        `['${file}']`,
        '',
      ],
    },
    openCommandFor(platform, openCommand, dirname(path)),
  ]
}

export function createSystem({
  browser,
  browserProgram,
  testMode,
  openCommand,
  launchEnv,
  anyWindow,
  onReport,
}: SystemOptions): System {
  let languages: readonly string[] = []
  onReport(facts => {
    languages = facts.languages ?? languages
  })

  const start = (command: Command) => handOver({ ...command, env: launchEnv })

  async function openWith(command: Command, { isPage }: { isPage: boolean }): Promise<void> {
    try {
      await start(command)
    } catch (error) {
      // A Linux desktop may have nothing that opens addresses, but the browser that draws our window is there.
      if (process.platform !== 'linux' || !isPage) throw error
      await start({ program: browserProgram(), args: command.args }).catch(() => {
        throw error
      })
    }
  }

  return {
    async openAddress(url, { secret = false } = {}) {
      if (!isSafeAddress(url)) throw new Error(`Only web and mail addresses are opened, not ${url}`)
      const { href } = new URL(url)
      // Except on Windows, everybody on the computer can read the command lines of all programs. A secret address stands in
      // none of them: a page in a file that only this user can open leads there.
      const page = secret && process.platform !== 'win32' ? privatePage(href) : null
      const target = page?.file ?? href
      try {
        // macOS could hand the address to the instance of the browser that draws our own windows.
        const usualBrowser =
          process.platform === 'darwin' && (await usualInstance(href, browserProgram, target))
        const command = usualBrowser || openCommandFor(process.platform, openCommand, target)
        await openWith(command, { isPage: !href.startsWith('mailto:') })
      } catch (error) {
        page?.remove()
        throw error
      }
    },
    async reveal(path) {
      if (!existsSync(path)) throw new Error(`${path} does not exist.`)
      let failure: unknown
      for (const command of revealCommands(process.platform, openCommand, path)) {
        try {
          return await start(command)
        } catch (error) {
          failure = error
        }
      }
      throw failure
    },
    async openFolder(path) {
      // A file would be opened, or even run, by whichever program feels responsible.
      if (!statSync(path).isDirectory()) throw new Error(`${path} is not a folder.`)
      await start(openCommandFor(process.platform, openCommand, path))
    },
    async copyText(text) {
      const window = anyWindow()
      if (!window) throw new Error('Without a window nothing can be copied.')
      await window.evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`, 5000)
    },
    // Tests live on this machine alone, with or without a network.
    isOnline: () =>
      testMode ||
      Object.values(networkInterfaces()).some(addresses => addresses?.some(address => !address.internal)),
    async processes() {
      const session = browser.session()
      if (!session) return []
      const { processInfo } = await session.send('SystemInfo.getProcessInfo')
      const usage = await usageOf(processInfo.map(({ id }) => id))
      return processInfo.map(({ id, type }) => ({
        pid: id,
        type,
        name: null,
        cpuPercent: usage.get(id)?.cpu ?? null,
        workingSetKb: usage.get(id)?.memory ?? null,
      }))
    },
    versions() {
      const version = browser.version()
      return {
        browser: version?.product.replace(/^.*\//, '') ?? null,
        scriptEngine: version?.jsVersion ?? null,
      }
    },
    locale: () => ({
      locale: languages[0] ?? null,
      systemLocale: Intl.DateTimeFormat().resolvedOptions().locale,
      languages: [...languages],
    }),
  }
}

/** What each process uses: the processor in percent, and memory in kilobytes. Empty on Windows, which has no `ps`. */
async function usageOf(pids: number[]): Promise<Map<number, { cpu: number; memory: number }>> {
  const { output } = await run({
    program: 'ps',
    args: ['-o', 'pid=,pcpu=,rss=', '-p', pids.join(',')],
    env: { ...process.env, LC_ALL: 'C' },
  }).catch(() => ({ output: '' }))
  const usage = new Map<number, { cpu: number; memory: number }>()
  for (const line of output.split('\n')) {
    const [pid = 0, cpu = 0, memory = 0] = line.trim().split(/\s+/).map(Number)
    if (pid) usage.set(pid, { cpu, memory })
  }
  return usage
}
