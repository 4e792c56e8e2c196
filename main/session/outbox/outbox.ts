// What the service hasn't been told yet, for each stage of a project: kept on disk in the order in which it happened, and
// sent in that order for as long as it takes. So neither a crash nor a night offline loses a line of what a stage did.

import { createHash, randomUUID } from 'node:crypto'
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
import { type Entry, type Fact, readEntries, storedEntries } from './stored-entries'

export type { Fact }

export interface Outbox {
  /** Adds lines to the log of a run. */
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

/** Refusals that pass once the user has signed in again. To whatever else the service says no, it will say no again. */
const SIGNED_OUT = ['unauthorized', 'two_factor_required']

const boxesByFile = new Map<string, ReturnType<typeof openBox>>()

function boxOf(file: string, user: string | null) {
  const box = boxesByFile.get(file) ?? openBox(file, user)
  boxesByFile.set(file, box)
  return box
}

/** The outbox of the user who is signed in. */
export const outboxOf = (projectId: string, stageNumber: number): Outbox =>
  boxOf(stageFile('outbox', projectId, stageNumber), activeUser())

/** Sends what an earlier process couldn't tell any more, also when nobody opens its stage. */
export function sendLeft(): void {
  for (const { file, user } of outboxFiles()) boxOf(file, user).wake()
}

/**
 * For a run that an earlier process has left behind. How it has ended may be written down here, while the service still
 * takes it for running: then the service is told now. "told": nothing of it is left to tell. "open": the service can't be
 * told now. "signed_out": nobody is signed in, so that nobody knows whether it may be told.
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
  if (!runId) return 'told'
  const filesWithEnd = () =>
    everyonesStageFiles('outbox', projectId, stage).filter(file =>
      readEntries(file).some(entry => isEndOfRun(entry, runId)),
    )
  const ownFile = stageFile('outbox', projectId, stage)
  if (filesWithEnd().includes(ownFile)) await outboxOf(projectId, stage).flush()

  const untoldFiles = filesWithEnd()
  if (untoldFiles.includes(ownFile)) return 'open'
  // What is left belongs to other users of this computer. They may never come back to tell it, so nobody waits for them.
  return untoldFiles.length && !signedInUser() ? 'signed_out' : 'told'
}

/** Whether the entry gives the run its last status, or says that the work on it is over, and that it waits for a person. */
function isEndOfRun({ fact }: Entry, runId: string): boolean {
  if (!fact) return false
  const runPath = path`/runs/${runId}`
  if (fact.path === runPath) {
    return typeof (fact.body as { status?: unknown } | undefined)?.status === 'string'
  }
  return fact.method === 'DELETE' && fact.path.startsWith(`${runPath}/drive`)
}

/** Whoever has signed in now may be the one whose entries wait. */
onSessionChange(() => {
  for (const box of boxesByFile.values()) box.wake()
})

/** `user`: in whose name the entries are sent, and in nobody else's. */
function openBox(file: string, user: string | null) {
  const entries = storedEntries(file)
  let count = 0
  let sending: Promise<boolean> | null = null
  let waitMs = FIRST_WAIT_MS
  let retryTimer: NodeJS.Timeout | undefined
  /** Called once everything has arrived. */
  const deliveryListeners = new Set<() => void>()
  let mostBytes = MOST_BYTES
  /**
   * Entries that were sent without an answer, and may have arrived. They are sent again exactly as they were, since only the
   * same lines have the same key.
   */
  let unansweredBatch: Entry[] | null = null

  const hasEntries = () => entries.all().length > 0

  function add(content: Pick<Entry, 'fact' | 'log'>): void {
    count++
    // `drive` is the claim on a run in whose name this is sent. Once another computer has the run, the service refuses it.
    entries.add({ key: randomUUID(), workspaceId: activeWorkspaceId(), drive: activeDrive(), ...content })
    if (!retryTimer) void send()
  }

  /** True: everything has arrived. */
  function send(): Promise<boolean> {
    clearTimeout(retryTimer)
    retryTimer = undefined
    sending ??= sendAll().finally(() => {
      sending = null
      if (hasEntries()) sendLater()
    })
    return sending
  }

  function sendLater(): void {
    clearTimeout(retryTimer)
    retryTimer = setTimeout(() => void send(), waitMs).unref()
    waitMs = Math.min(2 * waitMs, LONGEST_WAIT_MS)
  }

  async function sendAll(): Promise<boolean> {
    while (hasEntries()) {
      if (signedInUser() !== user) return false
      const batch: Entry[] = unansweredBatch ?? firstBatch(entries.all(), mostBytes)
      unansweredBatch = batch
      const answer = await deliver(batch)
      if (!answer.ok && mayPass(answer.error, SIGNED_OUT)) return false

      unansweredBatch = null
      if (!answer.ok && answer.error.code === TOO_LARGE && makeSmaller(batch)) continue
      if (!answer.ok) console.warn('[plovin] The service refuses for good:', answer.error.message)
      waitMs = FIRST_WAIT_MS
      entries.removeOldest(batch.length)
    }
    for (const tell of deliveryListeners) tell()
    deliveryListeners.clear()
    return true
  }

  /** Has the next batch be smaller than this one. False: it is a single line, and can't be. */
  function makeSmaller(batch: Entry[]): boolean {
    if (batch.length === 1) {
      const lineCount = batch[0]?.log?.chunks.length ?? 0
      if (lineCount < 2) return false
      entries.halveOldest()
    }
    mostBytes = Math.min(mostBytes, bytesOf(batch) / 2)
    return true
  }

  const box: Outbox = {
    // Not redacted: what a log keeps was redacted when it was made.
    log: (run, chunks) => add({ log: { run, chunks } }),
    post: fact => add({ fact: JSON.parse(JSON.stringify(fact, withoutSecrets)) }),
    async flush() {
      if (hasEntries()) await send()
    },
    async delivered(signal) {
      if (!hasEntries()) return
      const delivery = new Promise<void>(resolve => deliveryListeners.add(resolve))
      void send()
      await unlessAborted(signal, delivery)
    },
    unsent: () => entries.all().flatMap(({ log }) => log ?? []),
    count: () => count,
  }
  return {
    ...box,
    wake() {
      if (hasEntries()) void send()
    },
  }
}

/** The entries that are sent together: a single request, or as many lines for the same run as `mostBytes` allows. */
function firstBatch(entries: readonly Entry[], mostBytes: number): Entry[] {
  const [first] = entries as [Entry]
  if (!first.log) return [first]
  let size = 0
  const end = entries.findIndex((entry, index) => {
    const { log, workspaceId, drive } = entry
    const belongsToFirst =
      log?.run === first.log?.run && workspaceId === first.workspaceId && drive === first.drive
    if (!belongsToFirst) return true
    size += bytesOf([entry])
    return index > 0 && size > mostBytes
  })
  return entries.slice(0, end < 0 ? undefined : end)
}

const bytesOf = (entries: readonly Entry[]) => Buffer.byteLength(JSON.stringify(entries))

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
