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
import { isOlder, penFile, takeNewest } from './design-file'
import { DESIGN, isInFigma, penMissing, phaseOf, type Stage04Memory } from './memory'
import type { Stage04View } from './records'
import { beginDesign, generate, importDesign, retry } from './requests'
import { pickPen } from './sources'
import { store } from './store'
import { inFolder, sync } from './sync'
import { thumbnails } from './thumbnails'

/** Somebody may have installed or closed Pen.dev since the record was read. */
const state = (projectId: string, refresh?: boolean): Promise<Result<Stage04View>> =>
  store.use(
    projectId,
    async r => {
      r.pen = await penStatus(r.checkout?.path ?? null, r.pen.saved)
      return store.reply(r)
    },
    refresh,
  )

// ── The design by hand ───────────────────────────────────────────────────────────────────────────────────────────

const syncScreens = (projectId: string): Promise<Result<Stage04View>> =>
  store.change(projectId, r => {
    if (phaseOf(r) !== 'review') return fail('invalid_state', 'There are no screens to sync.')
    if (!r.checkout) return fail('invalid_state', `${DESIGN} isn’t on ${OS.thisDevice} yet.`)
    return exclusive(store, r, async () => {
      try {
        await sync(r, { launch: true })
        return ok(null)
      } catch (error) {
        r.pen = await penStatus(r.checkout?.path ?? null, r.pen.saved)
        const code = isInFigma(r) ? 'figma_unavailable' : 'pen_unavailable'
        return { ok: false, error: { ...failureOf(error), code } }
      }
    })
  })

async function open(projectId: string): Promise<Result<null>> {
  const found = await store.recordOf(projectId)
  if (!found.ok) return found
  const r = found.data
  if (isInFigma(r)) return openFigma(r)
  if (!(await penInstalled())) return { ok: false, error: { ...penMissing(), code: 'pen_unavailable' } }
  // A user who watches the agent only wants to see the window.
  if (r.working && r.checkout) {
    const opened = await openInPen(join(r.checkout.path, PEN_FILE))
    return opened.ok ? ok(null) : fail('open_failed', opened.message)
  }
  const opened = await store.change(projectId, () => exclusive(store, r, () => openDesign(r)))
  return opened.ok ? ok(null) : opened
}

async function openFigma({ source }: Stage04Memory): Promise<Result<null>> {
  try {
    if (source?.link) await shell().system.openAddress(source.link)
    const opened = source?.link ? null : await openApp(figma)
    return opened && !opened.ok ? fail('open_failed', opened.message) : ok(null)
  } catch (error) {
    return fail('open_failed', messageOf(error))
  }
}

async function openDesign(r: Stage04Memory): Promise<Result<null>> {
  const ready = r.checkout ? ok(r.checkout) : await readyHere(r.project.id)
  if (!ready.ok) return { ok: false, error: { ...ready.error, code: 'checkout_failed' } }
  r.checkout = ready.data
  const { path } = ready.data
  if (!r.inventory && !r.artifacts[DESIGN] && !(await readFile(join(path, PEN_FILE)).catch(() => null))) {
    return fail('invalid_state', `There is no ${DESIGN} yet.`)
  }
  try {
    // An approved design is on the base branch, and so on every branch since. This folder may be on an older one.
    if (phaseOf(r) === 'approved' && !(await isOlder(r, path))) {
      r.document = await openPenFile(penFile(r, { path }))
    } else {
      await openNewest(r)
    }
  } catch (error) {
    return { ok: false, error: { ...failureOf(error), code: 'open_failed' } }
  }
  r.pen = await penStatus(path, r.document?.saved ?? null)
  return ok(null)
}

const openNewest = (r: Stage04Memory): Promise<void> =>
  inFolder(r, async tree => {
    await takeNewest(tree)
    r.document = await openPenFile(penFile(r, tree))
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
