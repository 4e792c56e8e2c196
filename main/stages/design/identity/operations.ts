// What the user, or somebody for them, can ask of stage 03.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fillNewFolder } from '../../../core/new-folder'
import { tildify } from '../../../core/process'
import { fail, messageOf, ok, type Result } from '../../../core/result'
import { shell } from '../../../core/shell'
import { state as branchState, commitFiles, hold } from '../../../git'
import type { StageDriver } from '../../../pipeline'
import type { Approval, Run } from '../../../session/records'
import type { ShellWindow } from '../../../shell/types'
import { approve, notUpForApproval } from '../../common/approval'
import { type Curation, commitDecisions, recordDecision } from '../../common/decisions'
import { line } from '../../common/log'
import { newestRun, pad2, targetOf } from '../../common/record'
import { isObject, slug } from '../../common/text'
import { eventLine } from '../event-line'
import { pickLogo } from '../logos'
import { DIRECTION_IDS, IDENTITY_DIR } from './document'
import { identityFiles, saveDeliverables, versionsOf } from './driver'
import {
  briefOf,
  deliverablesOf,
  type LoggedDecision,
  phaseOf,
  type Stage03Memory,
  selectedOf,
} from './memory'
import type { DesignTokens, DirectionId, IdentityDecision, LogoDirection, Stage03View } from './records'
import { beginIdentity, generate, retry } from './requests'
import { store } from './store'
import { cleanTokens } from './tokens'

type Answer = Promise<Result<Stage03View>>

const NO_RUN = fail('invalid_state', 'This stage has no run yet.')

// ── The user's choices ───────────────────────────────────────────────────────────────────────────────────────────

const curation: Curation<Stage03Memory, LoggedDecision> = {
  files: identityFiles,
  title: 'Visual identity changes:',
  event: eventLine,
  describe: (_, decisions) => [
    ...new Set(
      decisions.map(({ kind, directionId }) =>
        kind === 'select' ? `select direction ${directionId}` : `edit direction ${directionId} tokens`,
      ),
    ),
  ],
}

async function decide(projectId: string, raw: unknown): Answer {
  const decision = cleanDecision(raw)
  if (!decision) return fail('validation_failed', 'That change couldn’t be read.')
  return store.change(projectId, record => {
    if (phaseOf(record) !== 'review') {
      return fail('invalid_state', 'The identity can’t be changed at this point.')
    }
    const direction = record.directions[decision.directionId]
    if (!direction) return fail('not_found', 'That direction isn’t there anymore.')
    if (decision.kind === 'tokens' && !keepsColorPlaces(direction, decision.tokens)) {
      return fail(
        'validation_failed',
        'Keep the same number of colors; change their names or hex values instead.',
      )
    }
    // `approvals`: by their number, a choice that arrives late doesn't change what was approved since it was made.
    return newestRun(record)
      ? recordDecision(store, record, { ...decision, approvals: record.approvals }, curation)
      : NO_RUN
  })
}

/** The layers of a traced mark name their colors by their places in the tokens. The user's own logo has no layers. */
function keepsColorPlaces({ svg, tokens }: LogoDirection, edited: DesignTokens): boolean {
  const isTraced = svg === undefined
  return !isTraced || edited.colors.length === tokens.colors.length
}

function cleanDecision(raw: unknown): IdentityDecision | null {
  const { kind, directionId: typedId, tokens: typedTokens } = isObject(raw) ? raw : {}
  const directionId = DIRECTION_IDS.find(id => id === typedId)
  if (!directionId) return null
  if (kind === 'select') return { kind, directionId }
  const tokens = kind === 'tokens' ? cleanTokens(typedTokens) : null
  return tokens && { kind: 'tokens', directionId, tokens }
}

// ── Approving ────────────────────────────────────────────────────────────────────────────────────────────────────

const approveIdentity = (projectId: string, mark: unknown): Answer =>
  store.change(projectId, record => {
    if (phaseOf(record) !== 'review') return notUpForApproval(record, 'The identity')
    const selected = selectedOf(record)
    if (!selected) return fail('validation_failed', 'Select a logo direction.')
    const run = newestRun(record)
    if (!run) return NO_RUN
    // A rework that was stopped leaves the stage in review, with the directions from before.
    if (record.stage.status !== 'needs_review') {
      return fail('invalid_state', `Run #${run.number} didn’t finish. Try again, then approve.`)
    }
    return approve(store, record, mark, {
      body: () => approvalOf(record, run, selected),
      // The log keeps the very choice and tokens that were approved: others may have changed them meanwhile.
      async afterApproval() {
        store.log(record, run, [eventLine({ type: 'approved', chosen: selected, edits: record.edits })])
      },
    })
  })

async function approvalOf(record: Stage03Memory, run: Run, selected: DirectionId): Promise<Result<Approval>> {
  await commitDecisions(record)
  await saveDeliverables(record, run, `Direction ${selected} as approved`)
  if (record.checkout) {
    if (record.areDirectionsDue) await putUnfinishedAside(record, run)
    const subject = `docs(stage-${pad2(record.stage.number)}): direction ${selected} for approval`
    await commitFiles(targetOf(record), { subject, run }, identityFiles(record), { isGenerated: true })
  }
  return ok({ artifactVersions: versionsOf(record), selectedLogoDirection: selected })
}

/** What a rework that didn't get to its end has left in the folder must not be merged with what is approved. */
async function putUnfinishedAside(record: Stage03Memory, run: Run): Promise<void> {
  const branch = await branchState(record.project.id, record.stage.number)
  // While another branch is checked out, nothing has to be put aside: only what is committed is merged then.
  if (!branch.ok || !branch.data.current) return
  const stashed = await hold(targetOf(record), {}, async tree => {
    const leftovers = (await tree.changedFiles()).filter(path => path.startsWith(`${IDENTITY_DIR}/`))
    return leftovers.length ? tree.stash('an unfinished visual identity', leftovers) : null
  })
  if (stashed) {
    store.log(record, run, [line.tool(`What an unfinished run has left is kept in git stash: ${stashed}`)])
  }
}

// ── The user's own files ─────────────────────────────────────────────────────────────────────────────────────────

const download = (projectId: string, over: ShellWindow): Promise<Result<string | null>> =>
  store.use(projectId, async record => {
    const files = deliverablesOf(record)
    if (!files.length) return fail('invalid_state', 'There is no logo to save yet.')
    const { dialogs, system } = shell()
    const question = { title: 'Save the logo and styleguide', button: 'Save here' }
    try {
      const chosen = await dialogs.chooseFolder(question, over)
      if (!chosen) return ok(null)
      const name = `${slug(briefOf(record).brandName, 'brand', 40)}-identity`
      const folder = await fillNewFolder(chosen, name, async folder => {
        for (const { fileName, content } of files) await writeFile(join(folder, fileName), content)
      })
      system.reveal(join(folder, 'logo.svg')).catch(() => {})
      return ok(tildify(folder))
    } catch (error) {
      return fail('save_failed', `Couldn’t save the files: ${messageOf(error)}`)
    }
  })

export const stage03 = {
  ...store.driver,
  generate,
  decide,
  retry,
  approve: approveIdentity,
  approveShown: approveIdentity,
  begin: beginIdentity,
  // On the screen, the user first says what they want. So the stage begins by itself only when the pipeline goes on without them.
  asksFirst: true,
  download,
  pickLogo,
  cancel: store.cancel,
} satisfies StageDriver<'visual_identity'>
