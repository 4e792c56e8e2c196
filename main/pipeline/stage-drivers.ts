// The table of all stages. Each kind of stage has a driver, which does what its screen and the application ask of it.
// The drivers are registered here when the application starts. From then on they answer their channels, show their
// views, and take part in what concerns all stages, as quitting.

import { kindOf, STAGE_KINDS } from '../../common/stage-kinds'
import { type Answer, handle } from '../core/bridge/handlers'
import type { Asked, Form } from '../core/bridge/operations'
import {
  Stage01Channels,
  Stage02Channels,
  Stage03Channels,
  Stage04Channels,
  Stage05Channels,
  Stage06Channels,
} from '../core/bridge/pipeline-stages'
import { Stage10Channels } from '../core/bridge/release'
import type { StageView } from '../core/bridge/stage-view'
import type { StageViews } from '../core/bridge/stage-views'
import { Stage08Channels } from '../core/bridge/test-deploy'
import { Stage07Channels } from '../core/bridge/testing'
import { Stage09Channels } from '../core/bridge/validation'
import { fail, ok, type Result } from '../core/result'
import { shell } from '../core/shell'
import type { WorkItem } from '../core/work-guard'
import type { Project, Run, Stage, StageKind } from '../session/records'
import type { ShellWindow } from '../shell/types'
import { isStageDone } from './runs'

const CHANNELS = {
  premise: Stage01Channels,
  features: Stage02Channels,
  visual_identity: Stage03Channels,
  screen_flow: Stage04Channels,
  phase_breakdown: Stage05Channels,
  implementation: Stage06Channels,
  testing: Stage07Channels,
  deploy_test: Stage08Channels,
  validation: Stage09Channels,
  deploy_production: Stage10Channels,
} as const satisfies Record<StageKind, object>

type Channels = typeof CHANNELS

/** The arguments of operations that open a dialog: they get the window that has asked as well. */
interface DialogArguments {
  'pipeline:stage03-download': [projectId: string, over: ShellWindow]
  'pipeline:stage03-pick-logo': [over: ShellWindow, onDark?: boolean]
  'pipeline:stage04-pick-pen': [over: ShellWindow]
}

/** What a driver has to do for a channel: it gets what the screen sends, and gives what the screen is answered. */
type Operation<Channel> =
  Channel extends Asked<infer F extends Form, infer Name>
    ? (...args: Name extends keyof DialogArguments ? DialogArguments[Name] : Parameters<F>) => Answer<F>
    : never

/** What an AI teammate or another assistant says when it approves without the stage's screen. */
export interface ShownApproval {
  note?: string
  acknowledge?: boolean
  phase?: number
  continueNext?: boolean
  confirmation?: string
}

/** What the application itself needs of every driver. A stage's store gives all of it but the last three. */
export interface CommonDriver<View extends StageView = StageView> {
  /** The stage's view, if the project is in memory already. Null: it would have to be read first. */
  peek(projectId: string): View | null
  /** Ends all that the stage does for a project on this computer. */
  halt(projectId: string): Promise<void>
  /** Has the stage read anew when somebody next asks for it. */
  forget(projectId: string): void
  /** All work under way on this computer. */
  running(): WorkItem[]
  /**
   * Merges what the stage was approved with into the base branch, also when the approval was given on another computer.
   * Answers in a sentence what that computer alone has. Null: nothing is missing.
   */
  mergeApproved?(projectId: string): Promise<string | null>
  /** Checks whether this computer could go on with the stage, before it takes the run over from another one. */
  ready?(projectId: string): Promise<Result<unknown>>
  /** Stops all work when the application quits, without waiting for its end. */
  cancelAll(): void
  /**
   * Stops all work and forgets all projects, since somebody else uses this computer now. With an id, only those of that
   * workspace: the user was taken out of it.
   */
  leave(workspaceId?: string): void
  /** Takes the one listener that hears every new view. */
  onState(listener: (view: View) => void): void
  /**
   * Begins the stage without a click, when its turn has come or a later stage has sent the work back. Missing: it can't
   * begin by itself.
   */
  begin?(projectId: string): Promise<Result<unknown>>
  /**
   * On its screen, a person first says what they want. So it begins by itself only when the pipeline goes on without
   * anybody.
   */
  asksFirst?: true
  /** Approves what the mark stands for, or answers that it has changed. */
  approveShown?(projectId: string, mark: string, approval?: ShownApproval): Promise<Result<unknown>>
}

/** A stage's driver: an operation for each channel of its screen, and what the application needs. */
export type StageDriver<K extends StageKind> = {
  [Name in Exclude<keyof Channels[K], 'event'>]: Operation<Channels[K][Name]>
} & CommonDriver<StageViews[K]>

type AnyDriver = CommonDriver & {
  state(projectId: string, refresh?: boolean): Result<unknown> | Promise<Result<unknown>>
}

const drivers = new Map<StageKind, AnyDriver>()

/** Makes the arguments of an operation that doesn't simply get what the screen has sent, by its channel. */
const ARGUMENTS: Record<string, (from: ShellWindow, args: unknown[]) => unknown[]> = {
  'pipeline:stage03-download': (from, [projectId]) => [projectId, from],
  'pipeline:stage03-pick-logo': (from, [onDark]) => [from, onDark === true],
  'pipeline:stage04-pick-pen': from => [from],
}
const withRefresh = (_: ShellWindow, [projectId, refresh]: unknown[]) => [projectId, Boolean(refresh)]
const asSent = (_: ShellWindow, args: unknown[]) => args

/** Called once for each kind, when the application starts. */
export function registerStage<K extends StageKind>(kind: K, driver: StageDriver<K>): void {
  const anyDriver = driver as unknown as AnyDriver
  drivers.set(kind, anyDriver)
  const { event, ...requests } = CHANNELS[kind]
  anyDriver.onState(view => shell().bridge.broadcast(event, view))
  for (const [name, channel] of Object.entries(requests)) {
    const run = (driver as Record<string, unknown>)[name] as (...args: unknown[]) => never
    const argumentsOf = ARGUMENTS[channel] ?? (name === 'state' ? withRefresh : asSent)
    handle(channel, (from, ...args) => run(...argumentsOf(from, args)))
  }
}

export const driverOf = <K extends StageKind>(kind: K): StageDriver<K> | undefined =>
  drivers.get(kind) as unknown as StageDriver<K> | undefined

const driversInOrder = () => STAGE_KINDS.flatMap(kind => drivers.get(kind) ?? [])

/** The views of a project's stages that are in memory already. */
export const peekAll = (projectId: string): StageView[] =>
  driversInOrder().flatMap(driver => driver.peek(projectId) ?? [])

// ── What concerns all stages ─────────────────────────────────────────────────────────────────────────────────────

/** All work of the stages that goes on on this computer. */
export const stageWork = (): WorkItem[] => driversInOrder().flatMap(driver => driver.running())

export function cancelStageWork(): void {
  for (const driver of driversInOrder()) driver.cancelAll()
}

export function leaveStages(workspaceId?: string): void {
  for (const driver of driversInOrder()) driver.leave(workspaceId)
}

/** After a new iteration has begun. */
export function forgetStages(projectId: string): void {
  for (const driver of driversInOrder()) driver.forget(projectId)
}

/** Approvals whose work is on the base branch here, as "project,stage,time": they needn't be merged again. */
const mergedApprovals = new Set<string>()

/** Merges one approved stage, and answers what is missing here (see `mergeApproved`). */
export const mergeApprovedStage = async (projectId: string, stage: Pick<Stage, 'number' | 'kind'>) => {
  const kind = kindOf(stage)
  return (kind && (await drivers.get(kind)?.mergeApproved?.(projectId))) ?? null
}

/**
 * Merges the approved stages before this one, so that it begins with their newest state. Answers in sentences what is
 * missing here, because another computer alone has it.
 */
export async function mergeEarlierStages({ id, stages }: Project, number: number): Promise<string[]> {
  const missing: string[] = []
  for (const stage of stages) {
    const approval = [id, stage.number, stage.gate.approvedAt].join()
    if (stage.number >= number || !isStageDone(stage) || mergedApprovals.has(approval)) continue
    const missingHere = await mergeApprovedStage(id, stage)
    if (missingHere) missing.push(missingHere)
    else mergedApprovals.add(approval)
  }
  return missing
}

/** Ends the work of one kind of stage on this computer, or of all the project's stages. */
export async function haltStages(projectId: string, kind?: StageKind | null): Promise<void> {
  const halted = kind ? [drivers.get(kind)] : driversInOrder()
  await Promise.all(halted.map(driver => driver?.halt(projectId)))
}

export const checkStageReady = async (kind: StageKind, projectId: string): Promise<Result<unknown>> =>
  (await drivers.get(kind)?.ready?.(projectId)) ?? ok(null)

/** Reads a stage again after somebody else has changed what it has made. */
export async function reloadStage(kind: StageKind, projectId: string): Promise<void> {
  try {
    const refresh = true
    await drivers.get(kind)?.state(projectId, refresh)
  } catch {
    // The driver tells of its trouble when somebody looks at the stage.
  }
}

/** The stage's view. With `reload`, everything is read again, as when somebody opens its screen. Null: it can't be read. */
export async function viewStage(
  kind: StageKind,
  projectId: string,
  { reload = false } = {},
): Promise<StageView | null> {
  const view = await drivers.get(kind)?.state(projectId, reload)
  return view?.ok ? (view.data as StageView) : null
}

/** Begins a stage that can do so by itself, and answers its run. Null: it has none yet. */
export async function beginStage(kind: StageKind | null, projectId: string): Promise<Result<Run | null>> {
  const driver = kind && drivers.get(kind)
  if (!driver?.begin || driver.asksFirst) return fail('open_stage', 'Open the stage to start it.')
  const begun = await driver.begin(projectId)
  return begun.ok ? ok(driver.peek(projectId)?.run ?? null) : begun
}
