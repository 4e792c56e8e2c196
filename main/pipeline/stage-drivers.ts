// The stages from the premise to the implementation are worked on by drivers of their own, which come later and hand
// themselves in here. Until one has, nobody handles its channels.

import { handle } from '../core/bridge/handlers'
import { StageChannels, type StagePushes, type StageRequests } from '../core/bridge/pipeline-stages'
import { shell } from '../core/shell'
import type { WorkItem } from '../core/work-guard'
import type { StageKind } from '../session/records'
import type { ShellWindow } from '../shell/types'

/** The drivers' names, by the kind of stage that they work on. */
const DRIVERS = {
  premise: 'stage01',
  features: 'stage02',
  visual_identity: 'stage03',
  screen_flow: 'stage04',
  phase_breakdown: 'stage05',
  implementation: 'stage06',
} as const satisfies Partial<Record<StageKind, string>>

type DriverName = (typeof DRIVERS)[keyof typeof DRIVERS]
type Table = typeof StageChannels

/** Where a dialog opens, the operation gets the window that asked as well. */
interface Dialogs {
  'pipeline:stage03-download': [projectId: string, over: ShellWindow]
  'pipeline:stage03-pick-logo': [over: ShellWindow]
  'pipeline:stage04-pick-pen': [over: ShellWindow]
}

type Operation<Channel> = Channel extends keyof StageRequests
  ? (
      ...args: Channel extends keyof Dialogs ? Dialogs[Channel] : Parameters<StageRequests[Channel]>
    ) => ReturnType<StageRequests[Channel]> | Promise<ReturnType<StageRequests[Channel]>>
  : never

type NameOf<Key, Name extends DriverName> = Key extends `${Name}${infer Rest}`
  ? Rest extends 'Event'
    ? never
    : Uncapitalize<Rest>
  : never

/**
 * An operation for each request of the stage, under the key of its channel without the stage's name (`stage01Edit` is
 * `edit`), and what the application itself needs of a driver.
 */
export type StageDriver<Name extends DriverName> = {
  [Key in keyof Table as NameOf<Key, Name>]: Operation<Table[Key]>
} & {
  /** Takes the one listener that hears every new view. */
  onState(listener: StagePushes[`pipeline:${Name}-event`]): void
  running(): WorkItem[]
  /** Aborts all work, without waiting for its end. */
  cancelAll(): void
}

/** What every driver has, whatever its views are like. */
interface AnyDriver {
  state(projectId: string, refresh?: boolean): unknown
  onState(listener: (view: unknown) => void): void
  running(): WorkItem[]
  cancelAll(): void
}

const drivers = new Map<DriverName, AnyDriver>()

/** What an operation gets, where that isn't simply what the screen has sent. */
const ARGUMENTS: Record<string, (from: ShellWindow, args: unknown[]) => unknown[]> = {
  'pipeline:stage03-download': (from, [projectId]) => [projectId, from],
  'pipeline:stage03-pick-logo': from => [from],
  'pipeline:stage04-pick-pen': from => [from],
  'pipeline:stage04-approve': (_, [projectId, acknowledged]) => [projectId, acknowledged === true],
}
const withRefresh = (_: ShellWindow, [projectId, refresh]: unknown[]) => [projectId, Boolean(refresh)]
const asSent = (_: ShellWindow, args: unknown[]) => args

/** Once for each driver, at start-up. */
export function registerStageDriver<Name extends DriverName>(name: Name, driver: StageDriver<Name>): void {
  const known = driver as unknown as AnyDriver
  drivers.set(name, known)
  for (const [key, channel] of Object.entries(StageChannels)) {
    if (!key.startsWith(name)) continue
    const operation = key.charAt(name.length).toLowerCase() + key.slice(name.length + 1)
    if (operation === 'event') known.onState(view => shell().bridge.broadcast(channel, view))
    else {
      const run = (driver as Record<string, unknown>)[operation] as (...args: unknown[]) => never
      const argumentsOf = ARGUMENTS[channel] ?? (operation === 'state' ? withRefresh : asSent)
      handle(channel as keyof StageRequests, (from, ...args) => run(...argumentsOf(from, args)))
    }
  }
}

const inOrder = () => Object.values(DRIVERS).flatMap(name => drivers.get(name) ?? [])

/** What the drivers have in flight on this computer. */
export const stageWork = (): WorkItem[] => inOrder().flatMap(driver => driver.running())

export function cancelStageWork(): void {
  for (const driver of inOrder()) driver.cancelAll()
}

/** After somebody else has changed what the stage has made. */
export async function reloadStage(kind: StageKind, projectId: string): Promise<void> {
  const name = DRIVERS[kind as keyof typeof DRIVERS]
  try {
    await drivers.get(name)?.state(projectId, true)
  } catch {
    // The driver will tell of its trouble itself when somebody looks at the stage.
  }
}
