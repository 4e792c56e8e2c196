// A question with buttons, in a small window of its own. Only a person can answer it: nothing else reaches its page.

import type { Protocol } from 'devtools-protocol'
import type { Browser } from '../browser/browser'
import type { Session } from '../browser/connection'
import type { Dialogs } from '../types'
import type { AppWindow } from '../window/window'

type Bounds = Protocol.Browser.Bounds
type Warning = Parameters<Dialogs['warn']>[0]

const WIDTH = 500
const HEIGHT = 280

export function createWarnings(browser: Browser, name: string): Dialogs['warn'] {
  return async (options, parent) => {
    await parent?.bringForward().catch(() => {})
    const title = options.title ?? name
    const page = await browser.open({ width: WIDTH, height: HEIGHT })
    const dismissed = new Promise<number>(resolve => {
      page.closed = () => resolve(options.cancel)
    })
    const takeBack = () => page.close()
    options.signal?.addEventListener('abort', takeBack)

    async function ask(): Promise<number> {
      await show(page.session, warningPage(title, options))
      const height = await evaluate(page.session, `(${fullHeight})()`)
      const parentBounds = await (parent as AppWindow | null)?.bounds()
      await page.setBounds({ height, ...(parentBounds && centredOn(parentBounds, height)) })
      return evaluate(page.session, `(${awaitAnswer})(${options.cancel})`)
    }

    try {
      if (options.signal?.aborted) return options.cancel
      return await ask().catch(error => (page.isOpen ? Promise.reject(error) : dismissed))
    } finally {
      options.signal?.removeEventListener('abort', takeBack)
      page.close()
    }
  }
}

/** The number that the script in the page answers. */
async function evaluate(session: Session, expression: string): Promise<number> {
  const { result } = await session.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  })
  return result.value
}

/** Resolves when this very page has loaded: the window's first, empty one may still be on its way. */
async function show(session: Session, html: string): Promise<void> {
  const loadedIds = new Set<string>()
  let check = () => {}
  session.on('Page.lifecycleEvent', ({ name, loaderId }) => {
    if (name === 'load') loadedIds.add(loaderId)
    check()
  })
  await Promise.all([
    session.send('Page.enable'),
    session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
  ])
  const url = `data:text/html;charset=utf-8,${encodeURIComponent(html)}`
  const { loaderId = '' } = await session.send('Page.navigate', { url })
  await new Promise<void>(resolve => {
    check = () => {
      if (loadedIds.has(loaderId)) resolve()
    }
    check()
  })
}

/**
 * The height that the window needs to show all of the question. Runs in the page. Until a new window is on the screen it
 * says that it has no height, and how high its frame is isn't known.
 */
async function fullHeight(): Promise<number> {
  for (let tries = 0; !outerHeight && tries < 100; tries++) {
    await new Promise(resolve => setTimeout(resolve, 20))
  }
  const content = Math.ceil(document.body.getBoundingClientRect().height)
  return Math.min(content + Math.max(0, outerHeight - innerHeight), screen.availHeight)
}

/** The index of the button that a person has clicked. Runs in the page; scripts' clicks and keys don't count. */
function awaitAnswer(cancel: number): Promise<number> {
  const buttons = [...document.querySelectorAll('button')]
  // A text that is higher than the screen is read from its beginning.
  buttons[cancel]?.focus({ preventScroll: true })
  return new Promise(resolve => {
    buttons.forEach((button, index) => {
      button.addEventListener('click', event => event.isTrusted && resolve(index))
    })
    addEventListener('keydown', event => event.isTrusted && event.key === 'Escape' && resolve(cancel))
  })
}

/** Where a warning of this height lies in the middle of its parent window. */
function centredOn(parent: Bounds, ownHeight: number): Bounds {
  const { left = 0, top = 0, width = WIDTH, height = HEIGHT } = parent
  return { left: left + Math.round((width - WIDTH) / 2), top: top + Math.round((height - ownHeight) / 2) }
}

function warningPage(title: string, { message, detail, buttons }: Warning): string {
  const choices = buttons.map(label => `<button>${escaped(label)}</button>`)
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${escaped(title)}</title>
<style>
  :root { color-scheme: dark; font: 14px/1.5 system-ui, "Segoe UI", Roboto, sans-serif; background: #121927 }
  body { margin: 0; padding: 24px; box-sizing: border-box; color: #b7becb }
  h1 { margin: 0 0 8px; font-size: 16px; color: #e9edf3 }
  p { margin: 0 0 8px; white-space: pre-wrap; overflow-wrap: anywhere }
  footer { position: sticky; bottom: 0; margin: 0 -24px -24px; padding: 16px 24px 24px; background: #121927;
    display: flex; flex-wrap: wrap; gap: 8px; justify-content: flex-end }
  button { padding: 8px 16px; border: 1px solid #5b677c; border-radius: 8px; background: #1b2433; color: #e9edf3; font: inherit }
  button:hover { background: #252e3e }
  button:focus-visible { outline: 2px solid #94b5f9; outline-offset: 2px }
</style>
<body role="alertdialog" aria-labelledby="message" aria-describedby="detail">
<h1 id="message">${escaped(message)}</h1><p id="detail">${escaped(detail)}</p>
<footer>${choices.join('')}</footer>`
}

function escaped(text: string): string {
  return text.replace(/[&<>"]/g, character => `&#${character.charCodeAt(0)};`)
}
