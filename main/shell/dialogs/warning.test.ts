import { createContext, runInContext } from 'node:vm'
import { expect, test, vi } from 'vitest'
import type { Browser } from '../browser/browser'
import { createWarnings } from './warning'

/** What the page sees of a window that the system puts on the screen a moment after its page has loaded. */
const slowWindow = () => {
  const seen = {
    document: { body: { getBoundingClientRect: () => ({ height: 227 }) } },
    screen: { availHeight: 900 },
    innerHeight: 280,
    outerHeight: 0,
    setTimeout,
  }
  setTimeout(() => {
    seen.outerHeight = 310
  }, 50)
  return createContext(seen)
}

test('a question is as high as its text and buttons, also when its window is slow to appear', async () => {
  const window = slowWindow()
  const setBounds = vi.fn()
  const listeners: ((event: object) => void)[] = []
  const answers: Record<string, (sent: { expression: string }) => unknown> = {
    'Page.navigate': () => {
      setImmediate(() => {
        for (const hear of listeners) hear({ name: 'load', loaderId: '1' })
      })
      return { loaderId: '1' }
    },
    'Runtime.evaluate': async ({ expression }) => ({
      result: { value: setBounds.mock.calls.length ? 1 : await runInContext(expression, window) },
    }),
  }
  const session = {
    on: (_: string, run: (event: object) => void) => listeners.push(run),
    send: async (method: string, sent: { expression: string }) => answers[method]?.(sent) ?? {},
  }
  const page = { session, setBounds, close: () => {}, isOpen: true }
  const warn = createWarnings({ open: async () => page } as unknown as Browser, 'Plovin')
  expect(await warn({ message: 'Quit?', detail: '', buttons: ['No', 'Yes'], cancel: 0 })).toBe(1)
  expect(setBounds).toHaveBeenCalledWith({ height: 257 })
})
