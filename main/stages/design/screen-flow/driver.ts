// Runs stage 04: an agent designs the product's screens in Pen.dev, or reads a design that exists. The screens are then read back from
// the design tool, saved and committed, for people to look at.

import { plural } from '../../../../common/amounts'
import { failureOf } from '../../../core/result'
import type { Tree } from '../../../git'
import { ownVersions } from '../../../pipeline'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { newestRun } from '../../common/record'
import { closeFailedRun, completeRun } from '../../common/runs'
import type { StepDriver } from '../../common/steps'
import { PEN_FILE, PenError, penStatus } from '../pen-dev'
import { design } from './design'
import { FigmaError } from './figma/read'
import { readFileOf, writeFileOf } from './files'
import { DESIGN_MD } from './inventory'
import { inventoryLine } from './inventory-events'
import { feedbackOf, scopeLabel, toolName } from './lines'
import { type InventoryReadBack, isInFigma, ownArtifacts, type Stage04Memory } from './memory'
import { holdReasons, saveOutputs } from './outputs'
import { commitDesign } from './read-back'
import type { DesignScope, DesignTool } from './records'
import { store } from './store'

export const driver: StepDriver<'screen_flow', Stage04Memory> = {
  store,
  // Once there is a design, each change of it gets a run of its own. A queued run was waiting for this very request, though.
  fits: record => !record.inventory || newestRun(record)?.status === 'queued',
  async work(record, drive, tree) {
    const since = Date.now()
    const scope = record.scope
    if (!scope) throw new Error('Nobody has asked for a design.')
    try {
      const inventory = await design({ record, drive, tree, scope })
      await saveInventory(record, drive, tree, scope, inventory)
      store.log(record, drive.run, [line.event({ type: 'finished', durationMs: Date.now() - since })])
    } catch (error) {
      record.pen = await penStatus(tree.path, record.pen.saved)
      await closeWithoutTool(record, drive, error)
      throw error
    }
    await completeRun(store, record, drive.run, {
      costUsd: record.costs[drive.run.number] ?? 0,
      outputs: ownVersions(record.stage.number, ownArtifacts(record)),
      holdReasons: holdReasons(record),
    })
  },
}

async function saveInventory(
  record: Stage04Memory,
  { run, env, say }: Drive,
  tree: Tree,
  scope: DesignScope,
  inventory: InventoryReadBack,
): Promise<void> {
  store.log(record, run, [inventoryLine(inventory, { sync: false })])
  const isFigma = isInFigma(record)
  say(isFigma ? 'Saving DESIGN.md…' : 'Saving design.pen and DESIGN.md…')
  record.description = (await readFileOf(tree, DESIGN_MD)) ?? record.description
  await saveOutputs(record, run, isFigma ? null : (record.document?.text ?? null), `Run #${run.number}`)
  say('Committing…')
  // Null deletes the file: it may be there from before the design moved to Figma.
  if (isFigma) await writeFileOf(tree, PEN_FILE, null)
  await commitDesign(record, tree, inventory, { ...commitWording(scope, inventory), run, env })
}

function commitWording(
  scope: DesignScope,
  { screens }: InventoryReadBack,
): { subject: string; body: string | null } {
  const screenCount = plural(screens.filter(screen => screen.found).length, 'screen')
  if (scope.kind !== 'import') {
    return { subject: `design ${scopeLabel(scope)} in Pen.dev (${screenCount})`, body: feedbackOf(scope) }
  }
  const { toolId, label } = scope.source
  return { subject: `import the design from ${toolName(toolId)} (${screenCount})`, body: `Source: ${label}` }
}

/** The design tool whose absence the error tells of. */
function missingTool(error: unknown): DesignTool | null {
  if (error instanceof PenError && error.code === 'unreachable') return 'pen_dev'
  return error instanceof FigmaError ? 'figma' : null
}

/**
 * Notes in the run which design tool was missing, if that is what the error tells of. When no agent has worked for the run yet, it counts as
 * canceled, not as failed.
 */
async function closeWithoutTool(
  record: Stage04Memory,
  { run, signal }: Drive,
  error: unknown,
): Promise<void> {
  const tool = missingTool(error)
  if (!tool || signal.aborted) return
  store.log(record, run, [line.event({ type: 'missing', tool })])
  const hasBegun = record.costs[run.number] !== undefined
  await closeFailedRun(store, record, run, { ...failureOf(error), code: `${tool}_unavailable` }, { hasBegun })
}
