// Reads the screens from the design tool without a run, since people change designs by hand, and brings the record and the branch up to
// date with it.

import { Failed } from '../../../core/result'
import { hold, readStageFile, type Tree } from '../../../git'
import { readyHere } from '../../common/ready'
import { newestRun, targetOf } from '../../common/record'
import { digestOfDesign, IN_DESIGN, PEN_FILE, PenError, penRunning, withPen } from '../pen-dev'
import { clearUnfinished } from './before-turn'
import { penFile, takePushed } from './design-file'
import { readDescription } from './inputs'
import { inventoryLine } from './inventory-events'
import { toolName } from './lines'
import { DESIGN, type InventoryReadBack, isInFigma, listedScreens, type Stage04Memory } from './memory'
import { commitDesign, readFigma, readPen } from './read-back'
import { store } from './store'

/** So long a user waits for the folder. Another stage's turn may need it for an hour. */
const LONGEST_WAIT_MS = 20_000

/** Has the checkout's folder to itself while it works. Throws when another stage keeps the folder for too long. */
export async function inFolder<T>(record: Stage04Memory, work: (tree: Tree) => Promise<T>): Promise<T> {
  const waiting = new AbortController()
  /** Says which stage has the folder. Null: only git is at work there, and that is waited for. */
  let takenMessage: string | null = null
  const say = (text: string, isTaken = false) => {
    takenMessage = isTaken ? text : null
  }
  const giveUp = () => {
    if (takenMessage) waiting.abort(`${takenMessage} Try again once it is done.`)
  }
  const timer = setTimeout(giveUp, LONGEST_WAIT_MS)
  try {
    return await hold(targetOf(record), { signal: waiting.signal, report: say }, tree => {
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
const shownContent = ({ screens, components, design }: InventoryReadBack) =>
  JSON.stringify([screens, components, design])

/** `launch`: opens Pen.dev when it is closed. */
export async function sync(record: Stage04Memory, { launch }: { launch: boolean }): Promise<void> {
  const run = newestRun(record)
  if (!run || !record.inventory || !record.checkout) return
  const controller = new AbortController()
  const { signal } = controller
  // So that the application can quit without waiting for the design tool.
  record.controller = controller

  const work = async (tree: Tree) => {
    await takePushed(tree)
    await clearUnfinished(record, run, tree)
    const listed = listedScreens(record)
    const inventory = isInFigma(record)
      ? await readFigma(record, tree, listed, signal)
      : await withPen(penFile(record, tree), { launch, signal }, pen => readPen(record, tree, pen, listed))
    await readDescription(record)
    // A stopped run may have drawn these screens, and not have read them back.
    const isFromRun = record.progress.step === 'drawn'
    if (isFromRun || !record.inventory || shownContent(inventory) !== shownContent(record.inventory)) {
      store.log(record, run, [inventoryLine(inventory, { sync: !isFromRun })])
    }
    const subject = `sync the screens from ${toolName(isInFigma(record) ? 'figma' : 'pen_dev')}`
    await commitDesign(record, tree, inventory, { subject, run })
  }
  await inFolder(record, work).finally(() => {
    record.controller = null
  })
}

/**
 * Before an approval: reads the design that is approved from Pen.dev, as it is shown now. When Pen.dev is closed or shows another document,
 * the file will do, as long as it is the one that the screens were read from. Null: there is nothing to upload, since the design is in
 * Figma, or the uploaded one is approved.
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
  // Whoever has no clone approves the uploaded design, if its screens are those that are shown.
  if (!record.checkout && record.artifacts[DESIGN]?.checksum === record.inventory?.copy) return null
  return designAsRead(record)
}

/** The text of the design file. Throws unless it is still the design that the screens were read from. */
async function designAsRead(record: Stage04Memory): Promise<string> {
  if (!record.checkout) {
    const ready = await readyHere(record.project.id)
    if (!ready.ok) throw new Failed(ready.error)
    record.checkout = ready.data
  }
  const read = () => readStageFile(targetOf(record), PEN_FILE)
  const isDesignShown = async (text: string | null) =>
    text !== null && (await digestOfDesign(text)) === record.inventory?.design
  const designHere = await read()
  if (designHere !== null && (await isDesignShown(designHere))) return designHere
  // A colleague may have read the screens back, and pushed the design since.
  const newestDesign = await inFolder(record, async tree => {
    await takePushed(tree)
    return read()
  })
  if (newestDesign !== null && (await isDesignShown(newestDesign))) return newestDesign

  if (newestDesign !== null) {
    throw new Error(`${DESIGN} has changed since its screens were read. Sync them, then approve.`)
  }
  throw new PenError(
    `Open ${DESIGN} in Pen.dev so Plovin can save it, then approve again.`,
    'wrong_document',
    IN_DESIGN,
  )
}
