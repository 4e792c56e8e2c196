// Brings the record and the branch level with what the design tool shows, without a run: people change designs by hand.

import { Failed } from '../../../core/result'
import { hold, readStageFile, type Tree } from '../../../git'
import { readyHere } from '../../common/ready'
import { newestRun, targetOf } from '../../common/record'
import { digestOfDesign, IN_DESIGN, PEN_FILE, PenError, penRunning, withPen } from '../pen-dev'
import { clearHalf } from './before-turn'
import { keepUp, penFile } from './design-file'
import { readDescription } from './inputs'
import { inventoryLine } from './inventory-events'
import { toolName } from './lines'
import { DESIGN, isInFigma, listedScreens, type ReadInventory, type Stage04Memory } from './memory'
import { commitDesign, readFigma, readPen } from './read-back'
import { store } from './store'

/** Somebody waits for the answer, and another stage's turn in the folder may take an hour. */
const LONGEST_WAIT_MS = 20_000

export async function inFolder<T>(record: Stage04Memory, work: (tree: Tree) => Promise<T>): Promise<T> {
  const waiting = new AbortController()
  let taken: string | null = null
  const say = (text: string, isTaken = false) => {
    taken = isTaken ? text : null
  }
  // Git's own work is waited for.
  const giveUp = () => taken && waiting.abort(`${taken} Try again once it is done.`)
  const timer = setTimeout(giveUp, LONGEST_WAIT_MS)
  try {
    return await hold(targetOf(record), { signal: waiting.signal, say }, tree => {
      clearTimeout(timer)
      return work(tree)
    })
  } catch (error) {
    throw waiting.signal.aborted ? new Error(waiting.signal.reason) : error
  } finally {
    clearTimeout(timer)
  }
}

/** What the screen compares: the names and sizes of the frames, and the design file itself. */
const shownIn = ({ screens, components, design }: ReadInventory) =>
  JSON.stringify([screens, components, design])

export async function sync(record: Stage04Memory, { launch }: { launch: boolean }): Promise<void> {
  const run = newestRun(record)
  if (!run || !record.inventory || !record.checkout) return
  const controller = new AbortController()
  const { signal } = controller
  // The end of the application doesn't wait for a design tool.
  record.controller = controller
  const work = async (tree: Tree) => {
    await keepUp(tree)
    await clearHalf(record, run, tree)
    const listed = listedScreens(record)
    const inventory = isInFigma(record)
      ? await readFigma(record, tree, listed, signal)
      : await withPen(penFile(record, tree), { launch, signal }, pen => readPen(record, tree, pen, listed))
    await readDescription(record)
    // What a stopped run has drawn is read back by this as well.
    const isNew = record.progress.step === 'drawn'
    if (isNew || !record.inventory || shownIn(inventory) !== shownIn(record.inventory)) {
      store.log(record, run, [inventoryLine(inventory, !isNew)])
    }
    const subject = `sync the screens from ${toolName(isInFigma(record) ? 'figma' : 'pen_dev')}`
    await commitDesign(record, tree, inventory, { subject, run })
  }
  await inFolder(record, work).finally(() => {
    record.controller = null
  })
}

/**
 * Before an approval: gives the design that is approved, as it is shown now. Only when Pen.dev is closed or shows something
 * else, an earlier reading counts, and only while the file is still the one that was read. Null: it is in Figma.
 */
export async function currentDesign(record: Stage04Memory): Promise<string | Uint8Array | null> {
  if (isInFigma(record)) return null
  if (record.checkout && (await penRunning())) {
    try {
      await sync(record, { launch: false })
      if (record.document) return record.document.text
    } catch (error) {
      if (!(error instanceof PenError && error.code === 'wrong_document')) throw error
    }
  }
  // Who has no clone approves what was uploaded, if that is what is shown.
  if (!record.checkout && record.artifacts[DESIGN]?.checksum === record.inventory?.copy) return null
  return designAsRead(record)
}

async function designAsRead(record: Stage04Memory): Promise<string> {
  if (!record.checkout) {
    const ready = await readyHere(record.project.id)
    if (!ready.ok) throw new Failed(ready.error)
    record.checkout = ready.data
  }
  const read = () => readStageFile(targetOf(record), PEN_FILE)
  const isRead = async (text: string | null) =>
    text !== null && (await digestOfDesign(text)) === record.inventory?.design
  const here = await read()
  if (here !== null && (await isRead(here))) return here
  // A colleague may have read the screens back, and pushed them.
  const newest = await inFolder(record, async tree => {
    await keepUp(tree)
    return read()
  })
  if (newest !== null && (await isRead(newest))) return newest
  throw newest === null
    ? new PenError(
        `Open ${DESIGN} in Pen.dev so Plovin can save it, then approve again.`,
        'wrong_document',
        IN_DESIGN,
      )
    : new Error(`${DESIGN} has changed since its screens were read. Sync them, then approve.`)
}
