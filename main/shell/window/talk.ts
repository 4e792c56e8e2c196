// How the main process and a window's page talk: the bridge's messages both ways, the shell's own scripts, and what the
// page reports of itself.

import { randomUUID } from 'node:crypto'
import type { Protocol } from 'devtools-protocol'
import { type BridgeDesk, parseFromPage } from '../bridge'
import type { Session } from '../browser/connection'
import { ORIGIN } from '../browser/origin'
import type { Answer, Page } from '../browser/page'
import type { ShellWindow } from '../types'
import { createLetters, unpack } from './letters'
import { applyNews, type Pushes, pushesOf } from './news'
import { connectPage, type Letter, type PageNames, type PageReport, type ToPage, watchPage } from './page'

/** The script world that belongs to the shell: the page's own scripts can't reach it. */
const SHELL_WORLD = 'plovin-shell'

/** In characters. A longer text reaches the page sooner when the page fetches it than when it is sent. */
const LETTER_LENGTH = 50_000

interface TalkContext {
  desk: BridgeDesk
  bridgeScript: string
  window(): ShellWindow
  /** The page is far enough to be talked to, and none of its own scripts has run. */
  loaded(): void
  report(facts: PageReport): void
  /** The bridge could not be built. */
  failed(error: unknown): void
}

type TalkingPage = Pick<Page, 'session' | 'target'>

export interface Talk {
  /** Puts the bridge and the shell's own script into every document that the page loads from now on. */
  begin(page: TalkingPage): Promise<void>
  end(): void
  push(channel: string, value: unknown): void
  evaluate(script: string, timeoutMs: number): Promise<unknown>
  /** Where the files are that the script gives, which the page itself never learns. */
  chosenPaths(script: string): Promise<string[]>
  /** The text that the page fetches from this address; null: the address isn't one of those. */
  letter(url: string): Promise<Answer> | null
}

/** One load of the page. What belongs to an earlier load, such as the answer to its request, is dropped. */
interface Load {
  /** The id of the page's own script world, once it is there. */
  pageWorld?: number
  /** The id of the shell's script world, once it is there. */
  shellWorld?: number
  pushes: Pushes
}

const newLoad = (): Load => ({ pushes: pushesOf() })

export function createTalk(context: TalkContext): Talk {
  const names: PageNames = {
    post: randomUUID(),
    inbox: randomUUID(),
    lacking: randomUUID(),
    letters: `${ORIGIN}/${randomUUID()}/`,
  }
  const letters = createLetters(names.letters)
  /** Scripts that wait until the page can be talked to. */
  const waitingScripts = new Set<() => void>()
  let page: TalkingPage | null = null
  let load = newLoad()

  async function begin(opened: TalkingPage): Promise<void> {
    const { session, target } = opened
    page = opened
    session.on('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
      if (auxData?.frameId !== target) return
      if (auxData.isDefault) load.pageWorld = id
      if (name !== SHELL_WORLD) return
      load.shellWorld = id
      for (const run of waitingScripts) run()
      waitingScripts.clear()
      context.loaded()
    })
    session.on('Runtime.executionContextsCleared', forgetLoad)
    session.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
      if (executionContextId === load.pageWorld) void hear(payload)
      else if (executionContextId === load.shellWorld) context.report(JSON.parse(payload))
    })
    await installScripts(opened, names, context.bridgeScript)
  }

  function forgetLoad(): void {
    load = newLoad()
    letters.clear()
  }

  /** Deals with a message from the page. */
  async function hear(payload: string): Promise<void> {
    const loadOfMessage = load
    const message = parseFromPage(payload)
    if (!message) return
    if ('broken' in message) {
      const error = new Error(message.broken.message)
      error.name = message.broken.name
      context.failed(error)
      return
    }
    if (message.channel === names.lacking) {
      // A push brings only what has changed. The page lacks what this one builds on, so it gets the whole value.
      const wholePush = loadOfMessage.pushes.again(String(message.args[0]))
      if (wholePush) deliver(wholePush, loadOfMessage)
      return
    }

    const reply = await context.desk.answer(context.window(), message)
    if (!reply || !('id' in reply)) return
    try {
      deliver(reply, loadOfMessage)
    } catch (error) {
      deliver({ id: reply.id, failure: `The answer can't cross the bridge: ${error}` }, loadOfMessage)
    }
  }

  function deliver(message: ToPage, receiver: Load): void {
    const { shellWorld } = receiver
    if (!page || receiver !== load || !shellWorld) return
    const { session } = page
    const post = (detail: string) => dispatch(session, shellWorld, names.inbox, detail)
    const text = JSON.stringify(message)
    if (text.length <= LETTER_LENGTH) {
      post(text)
      return
    }

    const letter: Letter = { letter: randomUUID(), id: 'id' in message ? message.id : undefined }
    post(JSON.stringify(letter))
    // While the text is packed, the page is on its way to fetch it.
    letters.put(letter.letter, text)
  }

  /** Runs a script in the shell's world, as soon as that is there. */
  async function run(script: string, options: RunOptions): Promise<Protocol.Runtime.RemoteObject> {
    if (!load.shellWorld) await new Promise<void>(resolve => waitingScripts.add(resolve))
    if (!page) throw new Error('The window has no page.')
    return evaluateIn(page.session, load.shellWorld, script, options)
  }

  return {
    begin,
    end() {
      page = null
      forgetLoad()
    },
    push(channel, value) {
      if (load.shellWorld) deliver(load.pushes.next(channel, value), load)
    },
    async evaluate(script, timeoutMs) {
      const result = await within(timeoutMs, run(script, { byValue: true }))
      return result.value
    },
    async chosenPaths(script) {
      const { objectId } = await run(script, { byValue: false })
      return page && objectId ? pathsOfFiles(page, objectId) : []
    },
    letter: letters.answer,
  }
}

/** Has the browser run both scripts at the beginning of every document. Functions go in as their text. */
async function installScripts(
  { session }: TalkingPage,
  names: PageNames,
  bridgeScript: string,
): Promise<void> {
  const namesJson = JSON.stringify(names)
  const platformJson = JSON.stringify(process.platform)
  const bridge = `() => {${bridgeScript}\n;return bridgeScript}`
  const tools = `{ applyNews: ${applyNews}, unpack: ${unpack} }`
  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: names.post }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${connectPage})(${namesJson}, ${platformJson}, ${bridge}, ${tools})`,
    }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${watchPage})(${namesJson})`,
      worldName: SHELL_WORLD,
    }),
  ])
}

/** Tells the page an event, which the page's side of the bridge listens to. */
function dispatch(session: Session, shellWorld: number, eventName: string, detail: string): void {
  session.tell('Runtime.callFunctionOn', {
    executionContextId: shellWorld,
    functionDeclaration: 'function (type, detail) { dispatchEvent(new CustomEvent(type, { detail })) }',
    arguments: [{ value: eventName }, { value: detail }],
    silent: true,
  })
}

interface RunOptions {
  /** The script's result itself comes back, and not just a reference to it. */
  byValue: boolean
}

async function evaluateIn(
  session: Session,
  world: number | undefined,
  script: string,
  { byValue }: RunOptions,
): Promise<Protocol.Runtime.RemoteObject> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression: script,
    contextId: world,
    awaitPromise: true,
    returnByValue: byValue,
    // Some of what scripts do is only allowed after a click, such as writing to the clipboard.
    userGesture: true,
  })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result
}

/** The paths of the files in a list that the page holds. */
async function pathsOfFiles({ session }: TalkingPage, listId: string): Promise<string[]> {
  const { result } = await session.send('Runtime.getProperties', { objectId: listId, ownProperties: true })
  const fileIds = result.flatMap(({ value }) => (value?.className === 'File' ? [value.objectId!] : []))
  const files = await Promise.all(fileIds.map(objectId => session.send('DOM.getFileInfo', { objectId })))
  return files.map(({ path }) => path)
}

async function within<T>(ms: number, work: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`The page did not answer within ${ms} ms.`)), ms)
  })
  try {
    return await Promise.race([work, timeout])
  } finally {
    clearTimeout(timer)
  }
}
