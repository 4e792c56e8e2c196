// The table of all stages. Each kind of stage is worked on by a driver, which comes later and hands itself in here, once:
// from then on it answers its channels, shows its views, and takes part in what concerns all stages, like quitting.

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

/** Where a dialog opens, the operation gets the window that asked as well. */
interface Dialogs {
  'pipeline:stage03-download': [projectId: string, over: ShellWindow]
  'pipeline:stage03-pick-logo': [over: ShellWindow, onDark?: boolean]
  'pipeline:stage04-pick-pen': [over: ShellWindow]
}

type Operation<Channel> =
  Channel extends Asked<infer F extends Form, infer Name>
    ? (...args: Name extends keyof Dialogs ? Dialogs[Name] : Parameters<F>) => Answer<F>
    : never

/** What somebody says who approves without the stage's screen: a teammate, another assistant. */
export interface ShownApproval {
  note?: string
  acknowledge?: boolean
  phase?: number
  continueNext?: boolean
  confirmation?: string
}

/** What the application itself needs of a driver. A stage's store gives all of it but the last two. */
export interface Driven<View extends StageView = StageView> {
  /** The view of a project that is in memory already. */
  peek(projectId: string): View | null
  /** Ends all that the stage does for a project on this computer. */
  halt(projectId: string): Promise<void>
  /** The next to ask has the stage read anew. */
  forget(projectId: string): void
  running(): WorkItem[]
  /**
   * Brings onto the base branch what the stage was approved with, also when that was done on another computer. Says so when that one alone
   * has some of it.
   */
  settle?(projectId: string): Promise<string | null>
  /** Whether the stage could go on on this computer, before its run is taken from another one. */
  ready?(projectId: string): Promise<Result<unknown>>
  /** At the end of the application: aborts all work, without waiting for its end. */
  cancelAll(): void
  /**
   * Somebody else uses this computer now, or its user was taken out of that workspace: all work ends in the same way, and nothing
   * that is known stays or shows.
   */
  leave(workspaceId?: string): void
  /** Takes the one listener that hears every new view. */
  onState(listener: (view: View) => void): void
  /** For a stage that can begin by itself: takes up what was sent back, or does what its first button does. */
  begin?(projectId: string): Promise<Result<unknown>>
  /** A person says on its screen first what they want: it begins by itself only where nobody is there to say so. */
  asksFirst?: true
  /** Approves what the mark stands for, or answers that it has changed. */
  approveShown?(projectId: string, mark: string, approval?: ShownApproval): Promise<Result<unknown>>
}

/** An operation for each channel of the stage, and what the application needs. */
export type StageDriver<K extends StageKind> = {
  [Name in Exclude<keyof Channels[K], 'event'>]: Operation<Channels[K][Name]>
} & Driven<StageViews[K]>

type AnyDriver = Driven & {
  state(projectId: string, refresh?: boolean): Result<unknown> | Promise<Result<unknown>>
}

const drivers = new Map<StageKind, AnyDriver>()

/** What an operation gets, where that isn't simply what the screen has sent. */
const ARGUMENTS: Record<string, (from: ShellWindow, args: unknown[]) => unknown[]> = {
  'pipeline:stage03-download': (from, [projectId]) => [projectId, from],
  'pipeline:stage03-pick-logo': (from, [onDark]) => [from, onDark === true],
  'pipeline:stage04-pick-pen': from => [from],
}
const withRefresh = (_: ShellWindow, [projectId, refresh]: unknown[]) => [projectId, Boolean(refresh)]
const asSent = (_: ShellWindow, args: unknown[]) => args

/** Once for each kind, at start-up. */
export function registerStage<K extends StageKind>(kind: K, driver: StageDriver<K>): void {
  const known = driver as unknown as AnyDriver
  drivers.set(kind, known)
  const { event, ...requests } = CHANNELS[kind]
  known.onState(view => shell().bridge.broadcast(event, view))
  for (const [name, channel] of Object.entries(requests)) {
    const run = (driver as Record<string, unknown>)[name] as (...args: unknown[]) => never
    const argumentsOf = ARGUMENTS[channel] ?? (name === 'state' ? withRefresh : asSent)
    handle(channel, (from, ...args) => run(...argumentsOf(from, args)))
  }
}

export const driverOf = <K extends StageKind>(kind: K): StageDriver<K> | undefined =>
  drivers.get(kind) as unknown as StageDriver<K> | undefined

const inOrder = () => STAGE_KINDS.flatMap(kind => drivers.get(kind) ?? [])

/** The views of a project's stages that are in memory already. */
export const peekAll = (projectId: string): StageView[] =>
  inOrder().flatMap(driver => driver.peek(projectId) ?? [])

// ── What concerns all stages ─────────────────────────────────────────────────────────────────────────────────────

/** What the drivers have in flight on this computer. */
export const stageWork = (): WorkItem[] => inOrder().flatMap(driver => driver.running())

export function cancelStageWork(): void {
  for (const driver of inOrder()) driver.cancelAll()
}

export function leaveStages(workspaceId?: string): void {
  for (const driver of inOrder()) driver.leave(workspaceId)
}

/** After a new iteration has begun. */
export function forgetStages(projectId: string): void {
  for (const driver of inOrder()) driver.forget(projectId)
}

/** By project, stage and approval. */
const settled = new Set<string>()

/** What `settle` gives, for a stage that was approved. */
export const settleStage = async (projectId: string, stage: Pick<Stage, 'number' | 'kind'>) => {
  const kind = kindOf(stage)
  return (kind && (await drivers.get(kind)?.settle?.(projectId))) ?? null
}

/**
 * Before a stage begins: git alone would merge the state of an earlier one that this computer knows. Gives what the stage has to go on
 * without, in sentences.
 */
export async function settleBefore({ id, stages }: Project, number: number): Promise<string[]> {
  const missing: string[] = []
  for (const stage of stages) {
    const approval = [id, stage.number, stage.gate.approvedAt].join()
    if (stage.number >= number || !isStageDone(stage) || settled.has(approval)) continue
    const lacks = await settleStage(id, stage)
    if (lacks) missing.push(lacks)
    else settled.add(approval)
  }
  return missing
}

/** The stage's work on this computer, or all of the project's. */
export async function haltStages(projectId: string, kind?: StageKind | null): Promise<void> {
  const halted = kind ? [drivers.get(kind)] : inOrder()
  await Promise.all(halted.map(driver => driver?.halt(projectId)))
}

export const isStageReady = async (kind: StageKind, projectId: string): Promise<Result<unknown>> =>
  (await drivers.get(kind)?.ready?.(projectId)) ?? ok(null)

/** After somebody else has changed what the stage has made. */
export async function reloadStage(kind: StageKind, projectId: string): Promise<void> {
  try {
    await drivers.get(kind)?.state(projectId, true)
  } catch {
    // The driver will tell of its trouble itself when somebody looks at the stage.
  }
}

/** As its screen would see it now; with `reload`, as when it is opened. Null: it can't be read. */
export async function viewStage(
  kind: StageKind,
  projectId: string,
  reload = false,
): Promise<StageView | null> {
  const view = await drivers.get(kind)?.state(projectId, reload)
  return view?.ok ? (view.data as StageView) : null
}

/** Begins a stage that can do so by itself, and gives its run if there is one already. */
export async function beginStage(kind: StageKind | null, projectId: string): Promise<Result<Run | null>> {
  const driver = kind && drivers.get(kind)
  if (!driver?.begin || driver.asksFirst) return fail('open_stage', 'Open the stage to start it.')
  const begun = await driver.begin(projectId)
  return begun.ok ? ok(driver.peek(projectId)?.run ?? null) : begun
}
