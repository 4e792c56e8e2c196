// The pages that are open in the browser, each of them a window: those that the application has opened stay, and all
// others are closed at once. What a page asks the network for is answered by its owner.

import type { Protocol } from 'devtools-protocol'
import type { Connection } from './connection'
import { FIRST_ADDRESS, FIRST_PAGE, ORIGIN } from './origin'
import { type Answer, type Crash, createPage, type OpenPage, type Page } from './page'

interface PagesOptions {
  /** A page tried to open another page: it isn't opened, and this is the address. */
  outside(url: string): void
  /** The browser has opened a window by itself while the application had none. */
  openedAlone(): void
  /** The last page is gone, and no other is on its way. */
  lastClosed(): void
}

interface Pages {
  /** The page that will open with this mark at the end of its address. */
  expect(mark: string): Promise<Page>
  expectNoLonger(mark: string): void
  /** Keeps up with a browser that has just started. */
  follow(connection: Connection): void
  /** The browser has ended, and all its pages with it. Null: by the user's wish. */
  browserEnded(crash: Crash | null): void
}

export function createPages(options: PagesOptions): Pages {
  const pagesByTarget = new Map<string, OpenPage>()
  const expectedPages = new Map<string, (page: Page) => void>()
  /** Targets that the user has opened in the browser itself, such as a new tab. */
  const emptyWindows = new Set<string>()

  const hasNoPage = () => pagesByTarget.size === 0 && expectedPages.size === 0

  function attached(connection: Connection, event: Protocol.Target.AttachedToTargetEvent): void {
    const { sessionId, targetInfo } = event
    const { targetId, type, url } = targetInfo
    if (type !== 'page' || url.startsWith('devtools:')) return

    const mark = url.slice(url.lastIndexOf('#') + 1)
    const resolveExpected = expectedPages.get(mark)
    if (resolveExpected) {
      const page = createPage(connection, targetId, sessionId)
      pagesByTarget.set(targetId, page)
      resolveExpected(page)
      return
    }

    // Whoever clicks a link with a key held wants its address, but not the start page of an empty window.
    if (url.startsWith('chrome:')) emptyWindows.add(targetId)
    connection.tell('Target.closeTarget', { targetId })
    if (hasNoPage()) options.openedAlone()
  }

  function remove(page: OpenPage, crash: Crash | null): void {
    if (!pagesByTarget.delete(page.target)) return
    page.isOpen = false
    if (hasNoPage()) options.lastClosed()
    page.closed(crash)
  }

  async function answer(connection: Connection, event: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, request, frameId, resourceType } = event
    // Every window opens with this page, until it is led to its own.
    if (request.url === FIRST_ADDRESS) {
      sendAnswer(connection, requestId, FIRST_PAGE)
      return
    }

    const isDocument = resourceType === 'Document'
    const page = pagesByTarget.get(frameId)
    const reply = await page?.answer(request.url, isDocument).catch((): Answer => 'refuse')
    const isNewWindow = !page && isDocument && !emptyWindows.has(frameId)
    if (isNewWindow) options.outside(request.url)
    sendAnswer(connection, requestId, reply ?? 'refuse')
  }

  return {
    expect: mark => new Promise(resolve => expectedPages.set(mark, resolve)),
    expectNoLonger: mark => void expectedPages.delete(mark),
    follow(connection) {
      connection.on('Fetch.requestPaused', request => void answer(connection, request))
      connection.on('Target.attachedToTarget', event => attached(connection, event))
      connection.on('Target.detachedFromTarget', ({ sessionId }) => {
        for (const page of pagesByTarget.values()) {
          if (page.sessionId === sessionId) remove(page, null)
        }
      })
      connection.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
        pagesByTarget.get(targetId)?.crashed({ reason: status, code: errorCode }),
      )
      requestEvents(connection)
    },
    browserEnded(crash) {
      for (const page of [...pagesByTarget.values()]) remove(page, crash)
    },
  }
}

/** Without these the browser tells nothing of its pages, and asks the network by itself. */
function requestEvents(connection: Connection): void {
  connection.tell('Fetch.enable', {
    patterns: [{ urlPattern: `${ORIGIN}/*` }, { urlPattern: '*', resourceType: 'Document' }],
  })
  connection.tell('Browser.grantPermissions', {
    origin: ORIGIN,
    permissions: ['clipboardSanitizedWrite', 'notifications', 'idleDetection'],
  })
  connection.tell('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] })
  connection.tell('Target.setAutoAttach', {
    autoAttach: true,
    flatten: true,
    waitForDebuggerOnStart: false,
  })
}

function sendAnswer(connection: Connection, requestId: string, answer: Answer): void {
  if (answer === 'refuse') {
    connection.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  } else if (answer === 'let go') {
    connection.tell('Fetch.continueRequest', { requestId })
  } else {
    connection.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: answer.status,
      responseHeaders: Object.entries(answer.headers).map(([name, value]) => ({ name, value })),
      // Bytes travel as they are; the published types know the JSON form only.
      body: answer.body as unknown as string,
    })
  }
}
