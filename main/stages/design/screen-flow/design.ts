// How a run gets its screens: the right document is opened, the agent draws in it or reads it, and what is there then is read
// back. Whatever was done before a stop or a crash isn't done again.

import { readFile } from 'node:fs/promises'
import type { Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { filesBefore } from '../files-before'
import {
  type Frame,
  matchFrames,
  type OpenPen,
  openPenFile,
  PEN_FILE,
  PenError,
  type PenOptions,
  penRunning,
  replacePenFile,
  withPen,
} from '../pen-dev'
import { clearHalf, keepHandmade, stashHalf, WRITTEN } from './before-turn'
import { keepUp, penFile } from './design-file'
import { readFileOf, writeFileOf } from './files'
import { DESIGN_MD, LOGO_FILE, parseInventory, SCREENS_FILE, SOURCE_FILE } from './inventory'
import { type PlacedLogo, placeLogo } from './logo/place'
import { isLost, isSavedSince } from './lost'
import { DESIGN, listedIn, listedScreens, type ReadInventory, type Stage04Memory } from './memory'
import { readFigma, readPen } from './read-back'
import type { DesignScope, DesignSource } from './records'
import { store } from './store'
import { draw, type Prepared, readDesign } from './turn'

const INVERSE_LOGO = LOGO_FILE.replace(/\.svg$/, '-inverse.svg')

interface DesignWork {
  record: Stage04Memory
  drive: Drive
  /** The checkout, on the stage's branch. */
  tree: Tree
  scope: DesignScope
}

/** Does what is left to do, and gives the screens as the design tool shows them. */
export async function design(work: DesignWork): Promise<ReadInventory> {
  const { record, drive, tree, scope } = work
  await keepUp(tree)
  const isDrawn = record.progress.step === 'drawn' || record.progress.step === 'read'
  const done = isDrawn ? await readBack(work) : null
  if (done) return done

  await clearHalf(record, drive.run, tree)
  await keepHandmade(record, drive, tree)
  const before = await filesBefore(tree.path, WRITTEN)
  const isCopied = scope.kind === 'import' && scope.source.toolId === 'pen_dev'
  const earlier = isCopied ? await readFileOf(tree, PEN_FILE) : null
  const putBack = async () => {
    await stashHalf(record, drive.run, tree, [DESIGN_MD]).catch(() => {})
    await before.putBack().catch(() => {})
    if (earlier !== null) await replacePenFile(penFile(record, tree), earlier).catch(() => {})
  }
  const agent = await turn(work).catch(async error => {
    await putBack()
    throw error
  })
  const inventory = await readBack(work)
  if (inventory) return inventory
  await putBack()
  throw new PenError(
    `Pen.dev closed while ${agent} was designing, and what it drew wasn’t saved. Try again to design it again.`,
    'failed',
  )
}

// ── Before the turn ──────────────────────────────────────────────────────────────────────────────────────────────

/** Gives the agent's name. */
async function turn(work: DesignWork): Promise<string> {
  const { record, drive, tree, scope } = work
  if (scope.kind !== 'import') {
    // Later stages read from it which tool has the design.
    await writeFileOf(tree, SOURCE_FILE, null)
    return draw(record, drive, tree, scope, await prepare(work))
  }
  const { source } = scope
  const importedAt = new Date().toISOString()
  await writeFileOf(tree, SOURCE_FILE, `${JSON.stringify({ ...source, importedAt }, null, 2)}\n`)
  if (source.toolId === 'pen_dev') await openCopy(work, source)
  return readDesign(record, drive, tree, source)
}

function inPen<T>(
  { record, drive: { signal, say }, tree }: DesignWork,
  use: (pen: OpenPen) => Promise<T>,
  reopened?: PenOptions['reopened'],
): Promise<T> {
  // Pen.dev may refuse to talk for a minute after the agent has left.
  say('Waiting for Pen.dev…')
  return withPen(penFile(record, tree), { launch: true, signal, say, reopened }, use)
}

const prepare = (work: DesignWork): Promise<Prepared> =>
  inPen(work, async pen => {
    const { inventory, progress } = work.record
    const frames = await pen.frames()
    const there = inventory ? listedIn(inventory) : await earlierScreens(work, frames)
    const isListed = (screen: string) => there?.screens.some(({ id }) => id === screen)
    const begun = frames.filter(({ screen, reusable }) => screen && !reusable && !isListed(screen))
    return { logo: await placeLogoIn(pen, work), there, begun: progress.step === 'ended' ? begun : [] }
  })

/** No run of this iteration knows them, but the document has them still. */
async function earlierScreens(
  { record, tree }: DesignWork,
  frames: readonly Frame[],
): Promise<Prepared['there']> {
  const file = await readFileOf(tree, SCREENS_FILE)
  const listed = file && parseInventory(file, new Set(record.features.map(({ id }) => id)))
  if (!listed) return null
  const screens = matchFrames(listed.screens, frames).filter(({ found }) => found)
  return screens.length ? { ...listed, screens } : null
}

async function placeLogoIn(pen: OpenPen, { drive, tree }: DesignWork): Promise<PlacedLogo | null> {
  const logo = await readFileOf(tree, LOGO_FILE)
  if (logo === null) return null
  drive.say(`Placing the logo in ${DESIGN}…`)
  return placeLogo(pen, logo, await readFileOf(tree, INVERSE_LOGO)).catch(() => null)
}

async function openCopy(work: DesignWork, { label }: DesignSource): Promise<void> {
  const { record, drive, tree } = work
  drive.say(`Copying ${label} into the project…`)
  const picked = record.step?.file ? await readFile(record.step.file).catch(() => null) : null
  if (picked === null) throw new Error(`Couldn’t read ${label}. Pick the file again.`)
  // In case that it couldn't be committed.
  await tree.stash(`${DESIGN} before an import`, [PEN_FILE])
  if (!(await replacePenFile(penFile(record, tree), picked))) {
    throw new Error(`${label} isn’t a Pen.dev document Plovin can read.`)
  }
  record.document = null
  // Pen.dev may have the design open that was there before.
  if (await penRunning()) record.document = await openPenFile(penFile(record, tree))
  await inPen(work, async () => {})
}

// ── After the turn ───────────────────────────────────────────────────────────────────────────────────────────────

/** Null: Pen.dev was closed in between, and with it went what the agent had drawn there. */
async function readBack(work: DesignWork): Promise<ReadInventory | null> {
  const { record, drive, tree, scope } = work
  const { say, signal, run } = drive
  if (scope.kind === 'import' && scope.source.toolId === 'figma') {
    say('Exporting the screens from Figma…')
    return readFigma(record, tree, listedScreens(record), signal)
  }
  // What was read back once is in the file, and an import changes nothing.
  const drawn = record.progress.step === 'drawn' && scope.kind !== 'import' ? record.progress : null
  let reopened: 'application' | 'document' | null = null
  const read = async (pen: OpenPen) => {
    const isSaved = drawn !== null && (await isSavedSince(drawn, tree))
    // Nobody can tell whether the changes of earlier screens were saved.
    if (reopened === 'application' && drawn && !isSaved && record.inventory) return null
    say('Reading the screens back from Pen.dev…')
    const inventory = await readPen(record, tree, pen, listedScreens(record))
    return drawn && isLost(drawn, inventory, { reopened, isSaved }) ? null : inventory
  }
  const inventory = await inPen(work, read, what => {
    reopened = what
  })
  if (!inventory) store.log(record, run, [line.event({ type: 'lost' })])
  return inventory
}
