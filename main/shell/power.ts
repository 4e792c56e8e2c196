// Sleep, locked screens and a person who is away.

import { createEmitter } from './emitter'
import { type Command, powershell, runBeside } from './run'
import type { Power } from './types'
import type { PageReport } from './window/page'

interface PowerOptions {
  hasWindow(): boolean
  onReport(listener: (facts: PageReport) => void): void
}

/** How often the clock is looked at. */
const TICK_MS = 5000
/** A timer that is so late has slept with the computer. */
const SLEPT_MS = 30_000

/** What keeps the computer awake for as long as it runs, while the display may sleep. */
export function awakeCommand(platform: string, pid: number): Command {
  if (platform === 'darwin') return { program: 'caffeinate', args: ['-i', '-w', String(pid)] }
  if (platform === 'win32') return powershell(AWAKE_SCRIPT)
  return {
    program: 'systemd-inhibit',
    args: [
      '--what=idle:sleep',
      '--mode=block',
      '--who=Plovin Arbenza',
      '--why=A pipeline stage is running',
      'cat',
    ],
  }
}

/** ES_CONTINUOUS and ES_SYSTEM_REQUIRED hold for the thread that asked, so it waits for the end of its input. */
const AWAKE_SCRIPT = `
$power = Add-Type -PassThru -Namespace Plovin -Name Power -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
[void]$power::SetThreadExecutionState([uint32]"0x80000001")
[void][Console]::In.ReadToEnd()`

/** Tells on its output when the computer is about to sleep, and ends with its input. */
const SLEEP_WATCH: Command = {
  program: 'sh',
  args: [
    '-c',
    `gdbus monitor --system --dest org.freedesktop.login1 --object-path /org/freedesktop/login1 &
    watcher=$!
    cat > /dev/null
    kill $watcher`,
  ],
}

export function createPower({ hasWindow, onReport }: PowerOptions): Power {
  const events = createEmitter<Record<'suspend' | 'resume' | 'lock-screen' | 'unlock-screen', []>>()
  /** Null until a page has told it. */
  let isIdle: boolean | null = null
  let isLocked = false
  let watchesResume = false
  let watchesSuspend = false

  onReport(facts => {
    if (facts.idle !== undefined) isIdle = facts.idle
    if (facts.locked === undefined || facts.locked === isLocked) return
    isLocked = facts.locked
    events.emit(isLocked ? 'lock-screen' : 'unlock-screen')
  })

  function watchResume(): void {
    if (watchesResume) return
    watchesResume = true
    let lastTick = Date.now()
    setInterval(() => {
      const hasSlept = Date.now() - lastTick > TICK_MS + SLEPT_MS
      lastTick = Date.now()
      if (hasSlept) events.emit('resume')
    }, TICK_MS).unref()
  }

  function watchSuspend(): void {
    if (watchesSuspend || process.platform !== 'linux') return
    watchesSuspend = true
    const watcher = runBeside(SLEEP_WATCH)
    watcher.stdout?.setEncoding('utf8').on('data', (text: string) => {
      if (text.includes('PrepareForSleep (true')) events.emit('suspend')
    })
  }

  return {
    on(event, run) {
      if (event === 'resume') watchResume()
      if (event === 'suspend') watchSuspend()
      return events.on(event, run)
    },
    isIdle: () => (hasWindow() ? isIdle : null),
    keepAwake() {
      const helper = runBeside(awakeCommand(process.platform, process.pid))
      return () => {
        helper.stdin?.end()
        helper.kill()
      }
    },
  }
}
