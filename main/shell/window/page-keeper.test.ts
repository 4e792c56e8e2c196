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
  /** Lets what was sent arrive. */
  let arrive = () => {}
  const arrived = new Promise<void>(resolve => {
    arrive = resolve
  })
  const session = {
    on() {},
    tell() {},
    async send(command: string, params?: { url?: string }) {
      if (command !== 'Page.navigate') return arrived
      const document = await page.answer(params?.url ?? '', true)
      documents.push(document)
      arrive()
      return { errorText: document === 'refuse' ? 'net::ERR_ABORTED' : undefined }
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
