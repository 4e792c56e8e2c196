// What the user, or somebody for them, can ask of stage 04.

import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { openInPen } from '../../../agents'
import { OS } from '../../../core/platform'
import { fail, failureOf, messageOf, ok, type Result } from '../../../core/result'
import { shell } from '../../../core/shell'
import { figma, openApp } from '../../../integrations'
import type { StageDriver } from '../../../pipeline'
import { readyHere } from '../../common/ready'
import { exclusive } from '../../common/work'
import { openPenFile, PEN_FILE, penInstalled, penStatus } from '../pen-dev'
import { approve, approveShown } from './approving'
import { hasOlderDesign, penFile, takeNewest } from './design-file'
import { DESIGN, isInFigma, penMissingFailure, phaseOf, type Stage04Memory } from './memory'
import type { Stage04View } from './records'
import { beginDesign, generate, importDesign, retry } from './requests'
import { pickPen } from './sources'
import { store } from './store'
import { inFolder, sync } from './sync'
import { thumbnails } from './thumbnails'

/** Looks for Pen.dev each time: somebody may have installed or closed it since the record was read. */
const state = (projectId: string, refresh?: boolean): Promise<Result<Stage04View>> =>
  store.use(
    projectId,
    async record => {
      record.pen = await penStatus(record.checkout?.path ?? null, record.pen.saved)
      return store.reply(record)
    },
    { reload: refresh },
  )

// ── Changes that people make in the design tool ──────────────────────────────────────────────────────────────────

const syncScreens = (projectId: string): Promise<Result<Stage04View>> =>
  store.change(projectId, record => {
    if (phaseOf(record) !== 'review') return fail('invalid_state', 'There are no screens to sync.')
    if (!record.checkout) return fail('invalid_state', `${DESIGN} isn’t on ${OS.thisDevice} yet.`)
    return exclusive(store, record, async () => {
      try {
        await sync(record, { launch: true })
        return ok(null)
      } catch (error) {
        record.pen = await penStatus(record.checkout?.path ?? null, record.pen.saved)
        const code = isInFigma(record) ? 'figma_unavailable' : 'pen_unavailable'
        return { ok: false, error: { ...failureOf(error), code } }
      }
    })
  })

/** Opens the design in the tool that has it. */
async function open(projectId: string): Promise<Result<null>> {
  const found = await store.recordOf(projectId)
  if (!found.ok) return found
  const record = found.data
  if (isInFigma(record)) return openFigma(record)
  if (!(await penInstalled())) {
    return { ok: false, error: { ...penMissingFailure(), code: 'pen_unavailable' } }
  }
  // While an agent works, the user only wants to watch: the document is open, and stays as it is.
  if (record.working && record.checkout) {
    const opened = await openInPen(join(record.checkout.path, PEN_FILE))
    return opened.ok ? ok(null) : fail('open_failed', opened.message)
  }
  const opened = await store.change(projectId, () => exclusive(store, record, () => openDesign(record)))
  return opened.ok ? ok(null) : opened
}

async function openFigma({ source }: Stage04Memory): Promise<Result<null>> {
  try {
    if (source?.link) {
      await shell().system.openAddress(source.link)
      return ok(null)
    }
    const opened = await openApp(figma)
    return opened.ok ? ok(null) : fail('open_failed', opened.message)
  } catch (error) {
    return fail('open_failed', messageOf(error))
  }
}

async function openDesign(record: Stage04Memory): Promise<Result<null>> {
  const ready = record.checkout ? ok(record.checkout) : await readyHere(record.project.id)
  if (!ready.ok) return { ok: false, error: { ...ready.error, code: 'checkout_failed' } }
  record.checkout = ready.data
  const { path } = ready.data
  // A design that was drawn or uploaded before may be missing in this folder alone. It is brought there now.
  const hasDesign = Boolean(record.inventory || record.artifacts[DESIGN])
  if (!hasDesign && !(await readFile(join(path, PEN_FILE)).catch(() => null))) {
    return fail('invalid_state', `There is no ${DESIGN} yet.`)
  }

  try {
    // An approved design is on the base branch, and on all branches that were made since, so the folder's file will do. But the folder
    // may be on an older branch.
    if (phaseOf(record) === 'approved' && !(await hasOlderDesign(record, path))) {
      record.document = await openPenFile(penFile(record, { path }))
    } else {
      await openNewest(record)
    }
  } catch (error) {
    return { ok: false, error: { ...failureOf(error), code: 'open_failed' } }
  }
  record.pen = await penStatus(path, record.document?.saved ?? null)
  return ok(null)
}

/** Puts the folder on the stage's branch, with the newest design there, and opens that. */
const openNewest = (record: Stage04Memory): Promise<void> =>
  inFolder(record, async tree => {
    await takeNewest(tree)
    record.document = await openPenFile(penFile(record, tree))
  })

export const stage04 = {
  ...store.driver,
  state,
  generate,
  retry,
  approve,
  approveShown,
  sync: syncScreens,
  open,
  thumbnails,
  cancel: store.cancel,
  pickPen,
  import: importDesign,
  begin: beginDesign,
} satisfies StageDriver<'screen_flow'>
