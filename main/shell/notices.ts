// Notices of the operating system. A page shows them, since the system lets the browser do so.

import { createEmitter } from './emitter'
import { run } from './run'
import type { Notice, Notices, ShellWindow } from './types'
import type { PageReport } from './window/page'

interface NoticesOptions {
  anyWindow(): ShellWindow | null
  onReport(listener: (facts: PageReport) => void): void
}

/** How long the page may take to show a notice. */
const SHOWING_MS = 5000

export function createNotices({ anyWindow, onReport }: NoticesOptions): Notices {
  /** What each open notice does about its events, by its id. */
  const openNotices = new Map<number, (event: 'click' | 'close' | 'failed') => void>()
  let lastId = 0

  onReport(({ notice }) => {
    if (!notice) return
    const [id, event] = notice
    openNotices.get(id)?.(event)
  })

  return {
    isSupported: () => anyWindow() !== null || process.platform === 'darwin',
    create({ title, body, silent = false }) {
      const id = ++lastId
      const events = createEmitter<{ click: []; close: []; failed: [string?] }>()
      openNotices.set(id, event => {
        if (event !== 'click') openNotices.delete(id)
        events.emit(event)
      })

      async function show(): Promise<void> {
        const window = anyWindow()
        if (window) {
          // `notify` is a function of the shell's own script in the page.
          await window.evaluate(`notify(${id}, ...${JSON.stringify([title, { body, silent }])})`, SHOWING_MS)
        } else if (process.platform === 'darwin') {
          await showWithoutWindow(title, body)
        } else {
          throw new Error('Without a window no notice can be shown.')
        }
      }

      return {
        show: () =>
          void show().catch((error: Error) => {
            openNotices.delete(id)
            events.emit('failed', error.message)
          }),
        on: events.on as Notice['on'],
      }
    },
  }
}

/** The texts are arguments of the script and never part of it. */
async function showWithoutWindow(title: string, body: string): Promise<void> {
  const script = 'on run {t, b}\ndisplay notification b with title t\nend run'
  const { code, errors } = await run({ program: 'osascript', args: ['-e', script, title, body] })
  if (code !== 0) throw new Error(errors.trim())
}
