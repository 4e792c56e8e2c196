import { expect, test, vi } from 'vitest'
import type { Answer, Page } from '../browser/page'
import type { WindowOptions } from '../types'
import { createPageKeeper } from './page-keeper'

/**
 * A page that is still loading what its window opened with. As in the browser, what is sent to a page waits for as long as the page
 * is on its way to another.
 */
function loadingPage() {
  const documents: Answer[] = []
  let isOnItsWay = false
  const session = {
    on() {},
    tell() {},
    async send(command: string, params?: { url?: string }) {
      if (command !== 'Page.navigate') {
        await new Promise(resolve => setTimeout(resolve, 1))
        await vi.waitUntil(() => !isOnItsWay, { timeout: 60_000 })
        return {}
      }
      isOnItsWay = true
      documents.push(await page.answer(params?.url ?? '', true))
      isOnItsWay = false
      return {}
    },
  }
  const page = { session, target: 'page', isOpen: true } as unknown as Page
  return { page, session, documents }
}

test('a window that is still loading its first page gets its own, with the bridge in it', async () => {
  const { page, session, documents } = loadingPage()
  const tell = vi.fn()
  const keeper = createPageKeeper(
    { files: import.meta.dirname, devServer: null, background: '#000000' } as unknown as WindowOptions,
    {
      talk: { begin: () => session.send('Page.addScriptToEvaluateOnNewDocument') } as never,
      openPage: async () => page,
      outside() {},
      tell,
      mayClose: () => true,
      pageClosed() {},
      ended() {},
    },
  )
  keeper.open()
  await expect.poll(() => documents.at(-1), { timeout: 5000 }).toMatchObject({ headers: {} })
  expect(tell).not.toHaveBeenCalled()
})
