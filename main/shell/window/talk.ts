// How the main process and a window's page talk: the bridge's messages both ways, the shell's own scripts, and what the
// page reports of itself.

import { randomUUID } from 'node:crypto'
import { promisify } from 'node:util'
import { constants, deflateRaw, type InputType, type ZlibOptions } from 'node:zlib'
import type { Protocol } from 'devtools-protocol'
import { type BridgeDesk, parseFromPage } from '../bridge'
import { ORIGIN } from '../browser/browser'
import type { Answer, Page } from '../browser/page'
import type { ShellWindow } from '../types'
import { type Pushes, pushesOf } from './news'
import { connectPage, type Letter, type PageNames, type PageReport, type ToPage, watchPage } from './page'

const deflate = promisify<InputType, ZlibOptions, Uint8Array>(deflateRaw)

const WORLD = 'plovin-shell'
/** A longer text reaches the page sooner when the page fetches it than when it is sent. */
const LETTER_LENGTH = 50_000
/** The parts of a text that are packed side by side. */
const PART_LENGTH = 1 << 18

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

/** One load of the page, with the ids of its own script world and of the shell's. What belongs to an earlier one is lost. */
interface Load {
  page?: number
  shell?: number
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
  const letters = new Map<string, Promise<Uint8Array>>()
  const waiting = new Set<() => void>()
  let page: TalkingPage | null = null
  let load = newLoad()

  async function begin(opened: TalkingPage): Promise<void> {
    const { session, target } = opened
    page = opened
    session.on('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
      if (auxData?.frameId !== target) return
      if (auxData.isDefault) load.page = id
      if (name !== WORLD) return
      load.shell = id
      for (const go of waiting) go()
      waiting.clear()
      context.loaded()
    })
    session.on('Runtime.executionContextsCleared', forget)
    session.on('Runtime.bindingCalled', ({ executionContextId, payload }) => {
      if (executionContextId === load.page) void hear(payload)
      else if (executionContextId === load.shell) context.report(JSON.parse(payload))
    })

    const own = JSON.stringify(names)
    const platform = JSON.stringify(process.platform)
    const bridge = `() => {${context.bridgeScript}\n;return bridgeScript}`
    await Promise.all([
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: names.post }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${connectPage})(${own}, ${platform}, ${bridge})`,
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${watchPage})(${own})`,
        worldName: WORLD,
      }),
    ])
  }

  function forget(): void {
    load = newLoad()
    letters.clear()
  }

  async function hear(payload: string): Promise<void> {
    const asked = load
    const message = parseFromPage(payload)
    if (!message) return
    if ('broken' in message) {
      const { name, message: text } = message.broken
      return context.failed(Object.assign(new Error(text), { name }))
    }
    if (message.channel === names.lacking) {
      const all = asked.pushes.again(String(message.args[0]))
      return all ? deliver(all, asked) : undefined
    }
    const reply = await context.desk.answer(context.window(), message)
    if (!reply || !('id' in reply)) return
    try {
      deliver(reply, asked)
    } catch (error) {
      deliver({ id: reply.id, failure: `The answer can't cross the bridge: ${error}` }, asked)
    }
  }

  function deliver(message: ToPage, to: Load): void {
    if (!page || to !== load || !to.shell) return
    const text = JSON.stringify(message)
    if (text.length > LETTER_LENGTH) {
      const key = randomUUID()
      const id = 'id' in message ? message.id : undefined
      post(JSON.stringify({ letter: key, id } satisfies Letter), to.shell)
      // The page is on its way for it meanwhile.
      letters.set(key, pack(text))
    } else {
      post(text, to.shell)
    }
  }

  function post(detail: string, shell: number): void {
    page?.session.tell('Runtime.callFunctionOn', {
      executionContextId: shell,
      functionDeclaration: 'function (type, detail) { dispatchEvent(new CustomEvent(type, { detail })) }',
      arguments: [{ value: names.inbox }, { value: detail }],
      silent: true,
    })
  }

  async function letter(key: string): Promise<Answer> {
    const body = (await letters.get(key)) ?? new Uint8Array()
    letters.delete(key)
    // A page of the development server has another origin.
    return { status: 200, headers: { 'access-control-allow-origin': '*' }, body }
  }

  async function run(script: string, returnByValue: boolean): Promise<Protocol.Runtime.RemoteObject> {
    if (!load.shell) await new Promise<void>(resolve => waiting.add(resolve))
    if (!page) throw new Error('The window has no page.')
    const { result, exceptionDetails } = await page.session.send('Runtime.evaluate', {
      expression: script,
      contextId: load.shell,
      awaitPromise: true,
      returnByValue,
      // Some of what scripts do is only allowed after a click, such as writing to the clipboard.
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result
  }

  return {
    begin,
    end() {
      page = null
      forget()
    },
    push(channel, value) {
      if (load.shell) deliver(load.pushes.next(channel, value), load)
    },
    evaluate: async (script, timeoutMs) => (await within(timeoutMs, run(script, true))).value,
    async chosenPaths(script) {
      const { objectId } = await run(script, false)
      if (!page || !objectId) return []
      const { session } = page
      const { result } = await session.send('Runtime.getProperties', { objectId, ownProperties: true })
      const files = result.flatMap(({ value }) => (value?.className === 'File' ? [value.objectId!] : []))
      const found = files.map(file => session.send('DOM.getFileInfo', { objectId: file }))
      return (await Promise.all(found)).map(({ path }) => path)
    },
    letter: url => (url.startsWith(names.letters) ? letter(url.slice(names.letters.length)) : null),
  }
}

/** One packed text, although its parts are packed at the same time: all but the last leave the end open. */
async function pack(text: string): Promise<Uint8Array> {
  const encoder = new TextEncoder()
  const parts: Promise<Uint8Array>[] = []
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + PART_LENGTH
    if (isFirstHalf(text.charCodeAt(end - 1))) end++
    const finishFlush = end < text.length ? constants.Z_SYNC_FLUSH : constants.Z_FINISH
    const options = { level: 1, chunkSize: PART_LENGTH, finishFlush }
    parts.push(deflate(encoder.encode(text.slice(start, end)), options))
  }
  return Buffer.concat(await Promise.all(parts))
}

/** The first half of a character that takes two places in a text. */
const isFirstHalf = (code: number) => code >= 0xd800 && code < 0xdc00

async function within<T>(ms: number, work: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`The page did not answer within ${ms} ms.`)), ms)
  })
  try {
    return await Promise.race([work, late])
  } finally {
    clearTimeout(timer)
  }
}
