// Approves a stage when a person has told a teammate to. First the application asks the person. Only their click approves, and only what
// the question names.

import { setTimeout as sleep } from 'node:timers/promises'
import { plural } from '../../../common/amounts'
import type { UsersFile } from '../../../common/own-work'
import { kindOf } from '../../../common/stage-kinds'
import { someOf } from '../../../common/texts'
import type { StageView } from '../../core/bridge/stage-view'
import { fail, ok, type Result } from '../../core/result'
import { askPerson } from '../../core/window'
import { driverOf, openComments, type ShownApproval, viewStage, waitsFor } from '../../pipeline'
import { getArtifacts, getProject } from '../../session'
import type { Project, Stage, StageKind } from '../../session/records'
import { pad2 } from '../../stages/common/record'
import { ownWorkIn, undecidedText } from '../../stages/common/text'
import { clip } from '../notices'
import type { Teammate } from '../records'
import type { TalkAssignment } from './briefing'

const LONGEST_NAME = 80

type StagePointer = Pick<TalkAssignment, 'projectId' | 'stageNumber'>

/** A stage together with its project. */
export interface StageAt {
  project: Project
  stage: Stage
  kind: StageKind
}

/** Finds a stage and its kind. What can be done with a stage depends on its kind, since each template numbers its stages differently. */
export function stageIn(project: Project, stageNumber: number): StageAt | null {
  const stage = project.stages.find(({ number }) => number === stageNumber)
  const kind = stage && kindOf(stage)
  return stage && kind ? { project, stage, kind } : null
}

/** A release to production isn't approved here: people confirm it on its own screen. */
const CONFIRMED_ELSEWHERE: StageKind = 'deploy_production'

/** The mark of what can be approved at a stage now. Null: nothing can. */
export async function approvableNow({ projectId, stageNumber }: StagePointer): Promise<string | null> {
  const project = await getProject(projectId)
  const stageAt = project.ok && stageIn(project.data, stageNumber)
  if (!stageAt || stageAt.kind === CONFIRMED_ELSEWHERE) return null
  return (await viewStage(stageAt.kind, projectId))?.approves?.mark || null
}

export interface UpForApproval {
  projectName: string
  stageName: string
  /** "The feature list" */
  what: string
  /** `what` together with its documents: "The feature list (PRODUCT.md v3)" */
  subject: string
  mark: string
  /** A sentence about commits that people have made themselves, and that are approved as well. Empty: there are none. */
  ownWork: string
  /** Sentences about files that nobody has committed: the user's own aren't merged, an agent's are. Empty: there are none. */
  uncommitted: string
  /** A sentence with the open comments. Empty: there are none. */
  objections: string
  /** An agent is still changing it, and the approval ends that work. */
  stopsWork: boolean
  /** The number of the phase, for a stage that is approved phase by phase. */
  phase?: number
  /** Approves exactly this. If there is something newer by now, it is refused. */
  approve(said: ShownApproval): Promise<Result<unknown>>
}

/** A stage is looked at so many times, with this pause in between, until its work is over. */
const LOOK_MS = 250
const MOST_LOOKS = 12

/** Whether an approval would end the agent's work. That is so only while a SPEC is in review: nothing else can be approved during work. */
const stopsWorkOn = (view: StageView): boolean =>
  view.working !== null && 'phase' in view && view.phase === 'spec_review'

/** The stage's view once its work is over. That takes a moment after its document is there. */
async function viewAtRest(kind: StageKind, projectId: string): Promise<StageView | null> {
  for (let looks = 1; ; looks++) {
    // The first look reads everything anew, since the stage doesn't notice every change of deployments and setups.
    const view = await viewStage(kind, projectId, { reload: looks === 1 })
    if (!view?.working || !view.approves || stopsWorkOn(view) || looks === MOST_LOOKS) return view
    await sleep(LOOK_MS)
  }
}

/** All that a person has to know before they approve a stage. Fails when there is nothing to approve. */
export async function upForApproval({ project, stage, kind }: StageAt): Promise<Result<UpForApproval>> {
  const approveShown = driverOf(kind)?.approveShown
  const view = approveShown ? await viewAtRest(kind, project.id) : null
  if (!approveShown || !view?.approves) {
    const nothing = `There is nothing to approve at stage ${pad2(stage.number)} right now.`
    const waitText = view && waitsFor(view)
    return fail('invalid_state', waitText ? `${nothing} What it waits for: ${waitText}` : nothing)
  }

  const { what, mark, ownCommits = [], ownWork = ownWorkIn(ownCommits) } = view.approves
  const stopsWork = stopsWorkOn(view)
  if (view.working && !stopsWork) {
    return fail(
      'busy',
      `Stage ${pad2(stage.number)} is being worked on. It can be approved when that is done.`,
    )
  }
  const usersFiles = await usersFilesAt(kind, project.id)
  const undecided = usersFiles.find(({ asks, belongs }) => asks && belongs)
  if (undecided) return fail('invalid_state', undecidedText(clip(undecided.path)))
  const phase = 'current' in view && typeof view.current === 'number' ? { phase: view.current } : {}
  return ok({
    projectName: clip(project.name, LONGEST_NAME),
    stageName: clip(stage.name, LONGEST_NAME),
    what: clip(what),
    // The versions are read after the mark. So the question may name a newer version than the mark, whose approval is refused then. It
    // never names an older version than the one that is approved.
    subject: `${clip(what)}${await versionsAt(project.id, stage.number, what)}`,
    mark,
    ownWork: ownWork.map(clip).join(' '),
    uncommitted: [unfinishedText(kind, project.id), pickedText(kind, usersFiles), leftOutText(usersFiles)]
      .filter(Boolean)
      .join(' '),
    objections: await objectionsAt(project.id, stage.number),
    stopsWork,
    ...phase,
    approve: said => approveShown(project.id, mark, { ...said, ...phase }),
  })
}

/** The user's uncommitted files, at the stages whose approval merges the product's code. */
async function usersFilesAt(kind: StageKind, projectId: string): Promise<UsersFile[]> {
  if (kind === 'testing') return driverOf(kind)?.peek(projectId)?.usersFiles ?? []
  const files = kind === 'implementation' ? await driverOf(kind)?.usersFiles(projectId) : null
  return files?.ok ? files.data : []
}

/** Names what an agent has left in the folder when it was stopped: the approval of the checks merges that. */
function unfinishedText(kind: StageKind, projectId: string): string {
  const view = kind === 'testing' ? driverOf(kind)?.peek(projectId) : null
  const files = view?.pending.filter(file => !view.usersFiles.some(({ path }) => path === file)) ?? []
  return files.length ? `Adds what an agent hasn’t finished: ${clip(someOf(files, MOST_NAMED))}.` : ''
}

/** Names the user's own files that they have picked for the product at the checks. */
function pickedText(kind: StageKind, usersFiles: readonly UsersFile[]): string {
  const files = usersFiles.flatMap(({ path, belongs }) => (belongs ? path : []))
  return kind === 'testing' && files.length ? `Adds your changes to ${clip(someOf(files, MOST_NAMED))}.` : ''
}

function leftOutText(usersFiles: readonly UsersFile[]): string {
  const files = usersFiles.filter(({ asks }) => asks)
  if (!files.length) return ''
  const names = clip(
    someOf(
      files.map(({ path }) => path),
      MOST_NAMED,
    ),
  )
  return `Your changes to ${plural(files.length, 'file')} aren’t part of the product yet, and stay in your folder: ${names}. To add any, approve on the stage’s own screen.`
}

/** `continueNext`: the next phase begins by itself after the approval. */
export function approvalQuestion(
  { stage, kind }: StageAt,
  { projectName, stageName, subject, ownWork, uncommitted, objections, stopsWork }: UpForApproval,
  continueNext = true,
): { title: string; detail: string } {
  const sentences = [
    `Stage ${pad2(stage.number)} · ${stageName}: ${subject}. The pipeline will treat this as your approval.`,
    ownWork,
    uncommitted,
    objections,
    stopsWork ? 'The agent that is changing it stops.' : '',
    consequenceText(kind, continueNext),
  ]
  return {
    title: `Approve ${stageName} of “${projectName}”?`,
    detail: sentences.filter(Boolean).join(' '),
  }
}

/** Says what follows on the approval of a stage. On the stage's own screen, the user would see that. */
function consequenceText(kind: StageKind, continueNext: boolean): string {
  if (kind === 'testing') return 'Its code is merged, and goes to the test environment if that is set up.'
  if (kind !== 'implementation') return ''
  return continueNext
    ? 'Its code is merged, and the next phase begins if there is one.'
    : 'Its code is merged.'
}

/**
 * Asks the person whether they approve, and approves the stage if they do. `markThen` is the mark of what could be approved when they said
 * so. An answer takes minutes: if something was changed meanwhile, the person hasn't read that, and it is refused. `teammate` is the one
 * who was told to approve. Null: the person has pressed a button.
 */
export async function recordHumanApproval(
  { projectId, stageNumber }: StagePointer,
  teammate: Pick<Teammate, 'name'> | null,
  markThen: string | null,
  signal?: AbortSignal,
): Promise<Result<{ done: true }>> {
  const project = await getProject(projectId)
  if (!project.ok) return project
  const stageAt = stageIn(project.data, stageNumber)
  if (!stageAt) return fail('not_found', 'This project has no such stage.')
  if (stageAt.kind === CONFIRMED_ELSEWHERE) {
    return fail('open_stage', 'A production release is confirmed on its own screen.')
  }

  const upNow = await upForApproval(stageAt)
  if (!upNow.ok) return upNow
  if (upNow.data.mark !== markThen) {
    return fail('conflict', `${upNow.data.what} changed since you said so. Look at it, then approve.`)
  }

  const { title, detail } = approvalQuestion(stageAt, upNow.data)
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

  const approved = await upNow.data.approve({ note: 'Approved in Talk.' })
  return approved.ok ? ok({ done: true }) : approved
}

const MOST_NAMED = 6
const MOST_OBJECTIONS = 3

/** A sentence with the open comments on a stage. */
async function objectionsAt(projectId: string, stageNumber: number): Promise<string> {
  const open = await openComments(projectId, stageNumber)
  if (!open.ok) return 'Whether there are open comments couldn’t be read.'
  const quotes = open.data
    .slice(0, MOST_OBJECTIONS)
    .map(
      ({ author, fileName, text }) =>
        `${clip(author, LONGEST_NAME)} on ${clip(fileName, LONGEST_NAME)}: “${clip(text)}”`,
    )
  const more = open.data.length > quotes.length ? ` and ${open.data.length - quotes.length} more` : ''
  return quotes.length ? `Open comments: ${quotes.join('; ')}${more}.` : ''
}

/** Names the stage's documents: " (PRODUCT.md v3, DESIGN.md v1)". Those that `saidAlready` names are left out. */
async function versionsAt(projectId: string, stageNumber: number, saidAlready: string): Promise<string> {
  const listed = await getArtifacts(projectId)
  if (!listed.ok) return ''
  const names = listed.data
    .filter(artifact => artifact.stageNumber === stageNumber && artifact.approval !== 'superseded')
    .map(({ fileName, currentVersion }) => `${clip(fileName, LONGEST_NAME)} v${currentVersion}`)
    .filter(name => !saidAlready.includes(name))
  return names.length ? ` (${someOf(names, MOST_NAMED)})` : ''
}
