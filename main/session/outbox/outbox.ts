// What the service hasn't been told yet, for each stage of a project: kept on disk in the order in which it happened, and
// sent in that order for as long as it takes. So neither a crash nor a night offline loses a line of what a stage did.

import { createHash, randomUUID } from 'node:crypto'
import { appendFileSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { flushSoon, replaceFile } from '../../../common/node/replace-file'
import { mayPass } from '../../core/may-pass'
import { withoutSecrets } from '../../core/process'
import type { Result } from '../../core/result'
import { unlessAborted } from '../../core/time-limit'
import { onSessionChange } from '../id-token'
import type { RunLogChunk } from '../records'
import { call, path, TOO_LARGE } from '../service/client'
import { activeDrive, inDrive } from '../service/drive'
import { appendRunLogs } from '../service/runs'
import { everyonesStageFiles, outboxFiles, stageFile } from '../stage-files'
import { activeUser, activeWorkspaceId, inWorkspace, signedInUser } from '../workspace/active'

/** One request that must arrive. */
export interface Fact {
  method: 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  path: string
  body?: unknown
}

interface Entry {
  /** A copy of it does nothing more. */
  key: string
  workspaceId: string | null
  /** In whose name it is sent: that of the work on a run, or of nobody. */
  drive: string | null
  fact?: Fact
  log?: { run: string; chunks: RunLogChunk[] }
}

export interface Outbox {
  /** Lines for the log of a run. */
  log(run: string, chunks: RunLogChunk[]): void
  post(fact: Fact): void
  /** Sends what waits. It ends when everything has arrived, or at the first failure: later tries follow by themselves. */
  flush(): Promise<void>
  /** Ends when everything that was handed in has arrived, however long that takes. */
  delivered(signal?: AbortSignal): Promise<void>
  /** The lines that haven't arrived. */
  unsent(): { run: string; chunks: RunLogChunk[] }[]
  /** Grows with everything that is handed in. */
  count(): number
}

/** The service takes 16 MB, but proxies before it often only 1, and nobody should wait long for one answer. */
const MOST_BYTES = 512 * 1024
const FIRST_WAIT_MS = 1000
const LONGEST_WAIT_MS = 60_000

/** Until the user has signed in again. Whatever else the service says no to, it will say no to again. */
const SIGNED_OUT = ['unauthorized', 'two_factor_required']

const boxes = new Map<string, ReturnType<typeof open>>()

/** The outbox of the user who is signed in. */
export function outboxOf(projectId: string, stageNumber: number): Outbox {
  const place = stageFile('outbox', projectId, stageNumber)
  const box = boxes.get(place) ?? open(place, activeUser())
  boxes.set(place, box)
  return box
}

/** What an earlier process couldn't tell any more arrives also when nobody opens its stage. */
export function sendLeft(): void {
  for (const { file, user } of outboxFiles()) {
    const box = boxes.get(file) ?? open(file, user)
    boxes.set(file, box)
    box.wake()
  }
}

/**
 * For a run that an earlier process has left behind: its end may be written down, and the service take it for running still.
 * "open": it can't be told now. "signed_out": nobody knows yet whether it may be told.
 */
export async function tellEnd({
  runId,
  projectId,
  stage,
}: {
  runId: string | null
  projectId: string
  stage: number
}): Promise<'told' | 'open' | 'signed_out'> {
  const run = runId && path`/runs/${runId}`
  const isEnd = ({ fact }: Entry) =>
    fact?.path === run
      ? typeof (fact?.body as { status?: unknown } | undefined)?.status === 'string'
      : // Its work is over, and it waits for a person.
        fact?.method === 'DELETE' && fact.path.startsWith(`${run}/drive`)
  const holding = () =>
    run ? everyonesStageFiles('outbox', projectId, stage).filter(file => read(file).some(isEnd)) : []
  const own = stageFile('outbox', projectId, stage)
  if (holding().includes(own)) await outboxOf(projectId, stage).flush()
  const left = holding()
  if (left.includes(own)) return 'open'
  // Who is somebody else may never come back to tell it.
  return left.length && !signedInUser() ? 'signed_out' : 'told'
}

/** Somebody else's words are not sent in the name of who is signed in now. */
onSessionChange(() => {
  for (const box of boxes.values()) box.wake()
})

function open(file: string, user: string | null) {
  let entries = read(file)
  let count = 0
  let sending: Promise<boolean> | null = null
  let waitMs = FIRST_WAIT_MS
  let timer: NodeJS.Timeout | undefined
  const waiting = new Set<() => void>()
  let mostBytes = MOST_BYTES
  /** They may have arrived. Only the same lines have the same key, so these stay among themselves. */
  let unanswered: Entry[] | null = null
  /** A full disk may have kept lines out of the file: then no others can be counted in it. */
  let isWhole = true

  function add(entry: Pick<Entry, 'fact' | 'log'>): void {
    const whole = {
      key: randomUUID(),
      workspaceId: activeWorkspaceId(),
      drive: activeDrive(),
      ...entry,
    }
    entries.push(whole)
    count++
    isWhole = keep(file, whole) && isWhole
    if (!timer) void send()
  }

  /** True: everything has arrived. */
  function send(): Promise<boolean> {
    clearTimeout(timer)
    timer = undefined
    sending ??= sendAll().finally(() => {
      sending = null
      if (entries.length) later()
    })
    return sending
  }

  function later(): void {
    clearTimeout(timer)
    timer = setTimeout(() => void send(), waitMs).unref()
    waitMs = Math.min(2 * waitMs, LONGEST_WAIT_MS)
  }

  async function sendAll(): Promise<boolean> {
    while (entries.length) {
      if (signedInUser() !== user) return false
      const batch: Entry[] = unanswered ?? firstOf(entries, mostBytes)
      unanswered = batch
      const answer = await deliver(batch)
      if (!answer.ok && mayPass(answer.error, SIGNED_OUT)) return false
      unanswered = null
      if (!answer.ok && answer.error.code === TOO_LARGE && makeSmaller(batch)) continue
      if (!answer.ok) console.warn('[plovin] The service refuses for good:', answer.error.message)
      waitMs = FIRST_WAIT_MS
      entries = entries.slice(batch.length)
      if (entries.length) {
        note({ told: batch.length })
      } else {
        forget(file)
        isWhole = true
      }
    }
    for (const tell of waiting) tell()
    waiting.clear()
    return true
  }

  /** What has become of the oldest entries. */
  function note(line: Told | typeof HALVED): void {
    isWhole = isWhole ? keep(file, line) : keepAnew(file, entries)
  }

  /** False: one line alone is too large. */
  function makeSmaller(batch: Entry[]): boolean {
    if (batch.length === 1) {
      if ((batch[0]?.log?.chunks.length ?? 0) < 2) return false
      halve(entries)
      note(HALVED)
    }
    mostBytes = Math.min(mostBytes, bytesOf(batch) / 2)
    return true
  }

  const box: Outbox = {
    log: (run, chunks) => add({ log: { run, chunks } }),
    // Words for people; what a log keeps was redacted when it was made.
    post: fact => add({ fact: JSON.parse(JSON.stringify(fact, withoutSecrets)) }),
    async flush() {
      if (entries.length) await send()
    },
    async delivered(signal) {
      if (!entries.length) return
      const arrived = new Promise<void>(resolve => waiting.add(resolve))
      void send()
      await unlessAborted(signal, arrived)
    },
    unsent: () => entries.flatMap(({ log }) => log ?? []),
    count: () => count,
  }
  return { ...box, wake: () => void (entries.length && send()) }
}

/** The lines of one run travel together. */
function firstOf(entries: readonly Entry[], mostBytes: number): Entry[] {
  const [first] = entries as [Entry]
  if (!first.log) return [first]
  let size = 0
  const end = entries.findIndex((entry, index) => {
    const { log, workspaceId, drive } = entry
    if (log?.run !== first.log?.run || workspaceId !== first.workspaceId || drive !== first.drive) return true
    size += bytesOf([entry])
    return index > 0 && size > mostBytes
  })
  return entries.slice(0, end < 0 ? undefined : end)
}

const bytesOf = (entries: readonly Entry[]) => Buffer.byteLength(JSON.stringify(entries))

/** Makes two entries of the first one, whose lines are too many for one request. */
function halve(entries: Entry[]): void {
  const [entry] = entries
  if (!entry?.log) return
  const { run, chunks } = entry.log
  const middle = Math.ceil(chunks.length / 2)
  const halves = [chunks.slice(0, middle), chunks.slice(middle)]
  entries.splice(
    0,
    1,
    ...halves.map((chunks, half) => ({ ...entry, key: `${entry.key}/${half}`, log: { run, chunks } })),
  )
}

function deliver(batch: readonly Entry[]): Promise<Result<unknown>> {
  const [{ key, workspaceId, drive, fact, log }] = batch as [Entry]
  return inWorkspace(workspaceId, () =>
    inDrive(drive, () => {
      if (fact) return call(fact.method, fact.path, fact.body, { 'idempotency-key': key })
      const chunks = batch.flatMap(entry => entry.log?.chunks ?? [])
      // The same lines have the same key, whichever process sends them.
      const keys = createHash('sha256').update(batch.map(entry => entry.key).join())
      return appendRunLogs(log?.run ?? '', chunks, keys.digest('hex'))
    }),
  )
}

/** So many of the oldest entries have arrived. */
interface Told {
  told: number
}

/** The oldest entry is two from here on. */
const HALVED = { halved: true }

/** What a crash has cut off ends where the next line begins. */
const written = (line: Entry | Told | typeof HALVED) => `\n${JSON.stringify(line)}`

/** False: the disk is full. */
function keep(file: string, line: Entry | Told | typeof HALVED): boolean {
  return isKept(() => {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
    appendFileSync(file, written(line), { mode: 0o600 })
    flushSoon(file)
  })
}

const keepAnew = (file: string, entries: readonly Entry[]): boolean =>
  isKept(() => replaceFile(file, entries.map(written).join(''), { mode: 0o600 }))

function isKept(write: () => void): boolean {
  try {
    write()
    return true
  } catch (error) {
    console.error('[plovin] What the service must hear can’t be kept:', error)
    return false
  }
}

function forget(file: string): void {
  try {
    rmSync(file, { force: true })
    flushSoon(file)
  } catch (error) {
    console.error('[plovin] What the service has heard can’t be crossed out:', error)
  }
}

function read(file: string): Entry[] {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    return []
  }
  const entries: Entry[] = []
  for (const json of text.split('\n')) {
    try {
      const line: Entry | Told | typeof HALVED = JSON.parse(json)
      if ('told' in line) entries.splice(0, line.told)
      else if ('halved' in line) halve(entries)
      else entries.push(line)
    } catch {
      // An empty line, or one that a crash has cut off: passed over.
    }
  }
  return entries
}
