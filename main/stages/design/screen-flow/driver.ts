// Stage 04 has an agent design the product's screens in Pen.dev, or read a design that exists. What came of it is read back
// from the design tool, saved and committed, for people to look at.

import { failureOf } from '../../../core/result'
import type { Tree } from '../../../git'
import { ownVersions } from '../../../pipeline'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { newestRun } from '../../common/record'
import { close, finish } from '../../common/runs'
import type { StepDriver } from '../../common/steps'
import { plural } from '../../common/text'
import { PEN_FILE, PenError, penStatus } from '../pen-dev'
import { design } from './design'
import { FigmaError } from './figma/read'
import { readFileOf, writeFileOf } from './files'
import { DESIGN_MD } from './inventory'
import { inventoryLine } from './inventory-events'
import { feedbackOf, scopeLabel, toolName } from './lines'
import { isInFigma, ownArtifacts, type ReadInventory, type Stage04Memory } from './memory'
import { holdReasons, saveOutputs } from './outputs'
import { commitDesign } from './read-back'
import type { DesignScope, DesignTool } from './records'
import { store } from './store'

export const driver: StepDriver<'screen_flow', Stage04Memory> = {
  store,
  // What waits in the queue waits for this.
  fits: r => !r.inventory || newestRun(r)?.status === 'queued',
  async work(r, drive, tree) {
    const since = Date.now()
    const scope = r.asked
    if (!scope) throw new Error('Nobody has asked for a design.')
    try {
      const inventory = await design({ r, drive, tree, scope })
      await save(r, drive, tree, scope, inventory)
      store.log(r, drive.run, [line.event({ type: 'finished', durationMs: Date.now() - since })])
    } catch (error) {
      r.pen = await penStatus(tree.path, r.pen.saved)
      await closeWithoutTool(r, drive, error)
      throw error
    }
    await finish(store, r, drive.run, {
      costUsd: r.costs[drive.run.number] ?? 0,
      outputs: ownVersions(r.stage.number, ownArtifacts(r)),
      holdReasons: holdReasons(r),
    })
  },
}

async function save(
  r: Stage04Memory,
  { run, env, say }: Drive,
  tree: Tree,
  scope: DesignScope,
  inventory: ReadInventory,
): Promise<void> {
  store.log(r, run, [inventoryLine(inventory, false)])
  const isFigma = isInFigma(r)
  say(isFigma ? 'Saving DESIGN.md…' : 'Saving design.pen and DESIGN.md…')
  r.description = (await readFileOf(tree, DESIGN_MD)) ?? r.description
  await saveOutputs(r, run, isFigma ? null : (r.document?.text ?? null), `Run #${run.number}`)
  say('Committing…')
  if (isFigma) await writeFileOf(tree, PEN_FILE, null)
  await commitDesign(r, tree, inventory, { ...wordingOf(scope, inventory), run, env })
}

function wordingOf(scope: DesignScope, { screens }: ReadInventory): { subject: string; body: string | null } {
  const found = plural(screens.filter(screen => screen.found).length, 'screen')
  if (scope.kind !== 'import') {
    return { subject: `design ${scopeLabel(scope)} in Pen.dev (${found})`, body: feedbackOf(scope) }
  }
  const { toolId, label } = scope.source
  return { subject: `import the design from ${toolName(toolId)} (${found})`, body: `Source: ${label}` }
}

/** The run says which design tool was missing. One that couldn't even begin counts as canceled. */
async function closeWithoutTool(r: Stage04Memory, { run, signal }: Drive, error: unknown): Promise<void> {
  const isPenMissing = error instanceof PenError && error.code === 'unreachable'
  const tool: DesignTool | null = isPenMissing ? 'pen_dev' : error instanceof FigmaError ? 'figma' : null
  if (!tool || signal.aborted) return
  store.log(r, run, [line.event({ type: 'missing', tool })])
  const hasBegun = r.costs[run.number] !== undefined
  await close(store, r, run, { ...failureOf(error), code: `${tool}_unavailable` }, hasBegun)
}
