// A person tells a teammate to approve. That opens a question, and only a click on it approves: just what the question names.

import { setTimeout as sleep } from 'node:timers/promises'
import { kindOf } from '../../../common/stage-kinds'
import { someOf } from '../../../common/texts'
import type { StageView } from '../../core/bridge/stage-view'
import { fail, ok, type Result } from '../../core/result'
import { askPerson } from '../../core/window'
import { driverOf, openComments, type ShownApproval, viewStage, waitsFor } from '../../pipeline'
import { getArtifacts, getProject } from '../../session'
import type { Project, Stage, StageKind } from '../../session/records'
import { pad2 } from '../../stages/common/record'
import { ownWorkIn } from '../../stages/common/text'
import { clip } from '../notices'
import type { Teammate } from '../records'
import type { TalkAssignment } from './briefing'

const LONGEST_NAME = 80

type OfStage = Pick<TalkAssignment, 'projectId' | 'stageNumber'>

export interface StageAt {
  project: Project
  stage: Stage
  kind: StageKind
}

/** Stages of the same number differ from template to template: what is done with one goes by its kind. */
export function stageIn(project: Project, stageNumber: number): StageAt | null {
  const stage = project.stages.find(({ number }) => number === stageNumber)
  const kind = stage && kindOf(stage)
  return stage && kind ? { project, stage, kind } : null
}

/** A production release is confirmed on its own screen. */
const ELSEWHERE: StageKind = 'deploy_production'

/** Stands for what can be approved now; null: nothing. */
export async function approvableNow({ projectId, stageNumber }: OfStage): Promise<string | null> {
  const project = await getProject(projectId)
  const at = project.ok && stageIn(project.data, stageNumber)
  if (!at || at.kind === ELSEWHERE) return null
  return (await viewStage(at.kind, projectId))?.approves?.mark || null
}

export interface UpForApproval {
  projectName: string
  stageName: string
  /** "The feature list" */
  what: string
  /** The same with its documents: "The feature list (PRODUCT.md v3)" */
  subject: string
  mark: string
  /** What goes along though neither the application nor an agent has made it: a sentence, or nothing. */
  ownWork: string
  /** The comments that nobody has settled: a sentence, or nothing. */
  objections: string
  /** An agent is changing it. */
  stopsWork: boolean
  /** For a stage that is approved phase by phase. */
  phase?: number
  /** Just this, or it answers that there is something newer. */
  approve(said: ShownApproval): Promise<Result<unknown>>
}

const LOOK_MS = 250
const MOST_LOOKS = 12

/** Only a SPEC can be approved over the work on it, which ends then. */
const stopsWorkOn = (view: StageView): boolean =>
  view.working !== null && 'phase' in view && view.phase === 'spec_review'

/** The last of the work takes a moment after its document is there. */
async function viewAtRest(kind: StageKind, projectId: string): Promise<StageView | null> {
  for (let looks = 1; ; looks++) {
    // Deployments and setups change without the stage hearing of it.
    const view = await viewStage(kind, projectId, { reload: looks === 1 })
    if (!view?.working || !view.approves || stopsWorkOn(view) || looks === MOST_LOOKS) return view
    await sleep(LOOK_MS)
  }
}

export async function upForApproval({ project, stage, kind }: StageAt): Promise<Result<UpForApproval>> {
  const approveShown = driverOf(kind)?.approveShown
  const view = approveShown ? await viewAtRest(kind, project.id) : null
  if (!approveShown || !view?.approves) {
    const nothing = `There is nothing to approve at stage ${pad2(stage.number)} right now.`
    const waits = view && waitsFor(view)
    return fail('invalid_state', waits ? `${nothing} What it waits for: ${waits}` : nothing)
  }
  const { what, mark, ownCommits = [] } = view.approves
  const stopsWork = stopsWorkOn(view)
  if (view.working && !stopsWork) {
    return fail(
      'busy',
      `Stage ${pad2(stage.number)} is being worked on. It can be approved when that is done.`,
    )
  }
  const phase = 'current' in view && typeof view.current === 'number' ? { phase: view.current } : {}
  return ok({
    projectName: clip(project.name, LONGEST_NAME),
    stageName: clip(stage.name, LONGEST_NAME),
    what: clip(what),
    // Read behind the mark: a version that is newer than the mark is refused, and never approved under an older one's name.
    subject: `${clip(what)}${await versionsAt(project.id, stage.number, what)}`,
    mark,
    ownWork: clip(ownWorkIn(ownCommits)[0]),
    objections: await objectionsAt(project.id, stage.number),
    stopsWork,
    ...phase,
    approve: said => approveShown(project.id, mark, { ...said, ...phase }),
  })
}

export const approvalQuestion = (
  { stage, kind }: StageAt,
  { projectName, stageName, subject, ownWork, objections, stopsWork }: UpForApproval,
  continueNext = true,
) => ({
  title: `Approve ${stageName} of “${projectName}”?`,
  detail: `Stage ${pad2(stage.number)} · ${stageName}: ${subject}. The pipeline will treat this as your approval.${ownWork && ` ${ownWork}`}${objections && ` ${objections}`}${stopsWork ? ' The agent that is changing it stops.' : ''}${followsOf(kind, continueNext)}`,
})

/** On its screen the user sees that, and may decide otherwise. */
function followsOf(kind: StageKind, continueNext: boolean): string {
  if (kind === 'testing') return ' Its code is merged, and goes to the test environment if that is set up.'
  if (kind !== 'implementation') return ''
  return continueNext
    ? ' Its code is merged, and the next phase begins if there is one.'
    : ' Its code is merged.'
}

/**
 * `asked`: what could be approved when the person said so. Minutes have passed since then, and what the teammate or a
 * colleague has written in them, nobody has read. `teammate`: who has understood it so; null: a button was pressed.
 */
export async function recordHumanApproval(
  { projectId, stageNumber }: OfStage,
  teammate: Pick<Teammate, 'name'> | null,
  asked: string | null,
  signal?: AbortSignal,
): Promise<Result<{ done: true }>> {
  const project = await getProject(projectId)
  if (!project.ok) return project
  const at = stageIn(project.data, stageNumber)
  if (!at) return fail('not_found', 'This project has no such stage.')
  if (at.kind === ELSEWHERE) return fail('open_stage', 'A production release is confirmed on its own screen.')
  const shown = await upForApproval(at)
  if (!shown.ok) return shown
  if (shown.data.mark !== asked) {
    return fail('conflict', `${shown.data.what} changed since you said so. Look at it, then approve.`)
  }
  const { title, detail } = approvalQuestion(at, shown.data)
  const answer = await askPerson({
    title,
    detail: teammate
      ? `${detail}\n\n${clip(teammate.name, LONGEST_NAME)} is asking because of what you wrote in Talk. Nothing happens unless you confirm.`
      : detail,
    yes: 'Approve',
    no: 'Deny',
    signal,
  })
  if (answer !== 'yes') {
    return fail(
      'denied_by_user',
      answer === 'no' ? 'You didn’t confirm it.' : 'You didn’t confirm it in time.',
    )
  }
  const approved = await shown.data.approve({ note: 'Approved in Talk.' })
  return approved.ok ? ok({ done: true }) : approved
}

const MOST_NAMED = 6
const MOST_OBJECTIONS = 3

async function objectionsAt(projectId: string, stageNumber: number): Promise<string> {
  const open = await openComments(projectId, stageNumber)
  if (!open.ok) return 'Whether there are open comments couldn’t be read.'
  const said = open.data
    .slice(0, MOST_OBJECTIONS)
    .map(
      ({ author, fileName, text }) =>
        `${clip(author, LONGEST_NAME)} on ${clip(fileName, LONGEST_NAME)}: “${clip(text)}”`,
    )
  const more = open.data.length > said.length ? ` and ${open.data.length - said.length} more` : ''
  return said.length ? `Open comments: ${said.join('; ')}${more}.` : ''
}

/** " (PRODUCT.md v3, DESIGN.md v1)", as far as that isn't said already. */
async function versionsAt(projectId: string, stageNumber: number, said: string): Promise<string> {
  const listed = await getArtifacts(projectId)
  if (!listed.ok) return ''
  const names = listed.data
    .filter(artifact => artifact.stageNumber === stageNumber && artifact.approval !== 'superseded')
    .map(({ fileName, currentVersion }) => `${clip(fileName, LONGEST_NAME)} v${currentVersion}`)
    .filter(name => !said.includes(name))
  return names.length ? ` (${someOf(names, MOST_NAMED)})` : ''
}
