/** What the parts of the release screen have to know of a release: what it is called, how it stands, and what can follow. */
import { isNumberOfAnother, releaseName } from '../../../common/release-names'
import type { Stage10View } from '../../../main/stages/release/records'
import { pad2 } from '../../ui/format'

/** Whether the steps on the screen show how the newest release went. Otherwise they tell what the next one will do. */
export const isShowingRelease = ({ phase }: Pick<Stage10View, 'phase'>): boolean =>
  ['running', 'interrupted', 'failed', 'live'].includes(phase)

/** Whether a version has passed the tests that isn’t in production yet. */
export const hasNewerVersion = ({ image, production }: Pick<Stage10View, 'image' | 'production'>): boolean =>
  image !== null && image.version !== production.live?.version

/** What people call a version that went out. */
export const nameOf = ({ releases }: Pick<Stage10View, 'releases'>, version: string): string =>
  releaseName(releases, version)

/** What the next release will be called. Its notes may still be those of the one before. */
export function nextVersionName(
  state: Pick<Stage10View, 'releases' | 'releaseNotes'>,
  version: string,
): string {
  const number = state.releaseNotes?.version
  return number && !isNumberOfAnother(state.releases, number, version) ? number : version
}

/** "v1.5.0 (c3d4e5f)". Whoever confirms a release has to see for which version exactly. */
export function nextVersionInFull(
  state: Pick<Stage10View, 'releases' | 'releaseNotes'>,
  version: string,
): string {
  const name = nextVersionName(state, version)
  return name === version ? version : `${name} (${version})`
}

/** The version that was live before the newest release began: “Put … back” brings it back. Null: there was none. */
export function versionBefore({
  deployment,
  releases,
}: Pick<Stage10View, 'deployment' | 'releases'>): string | null {
  const lastSuccess = releases.find(
    ({ deploymentId, result }) => deploymentId !== deployment?.deploymentId && result === 'succeeded',
  )
  return lastSuccess?.version ?? null
}

/**
 * Whether a release that was interrupted had done all its steps. Then the version is live, and only the record of the
 * release has to be closed.
 */
export const areStepsDone = ({ steps }: Pick<Stage10View, 'steps'>): boolean =>
  steps.every(({ status }) => status === 'succeeded' || status === 'skipped')

/** The stage before this one. Null when that is the validation, for which the texts have words of their own. */
export const upstreamUnlessValidation = ({ upstream }: Pick<Stage10View, 'upstream'>) =>
  upstream && upstream.kind !== 'validation' ? upstream : null

/** “stage 08 (Deploy to test environment)”, “the validation” */
export function awaitedStage(state: Pick<Stage10View, 'upstream'>): string {
  const upstream = upstreamUnlessValidation(state)
  return upstream ? `stage ${pad2(upstream.number)} (${upstream.name})` : 'the validation'
}

/** The lines of the release notes, without their bullets. */
export const notesLines = (body: string): string[] =>
  body
    .split('\n')
    .map(line => line.replace(/^\s*[-*+]\s+/, '').trim())
    .filter(Boolean)

/**
 * Whether the newest release got far enough to be retried. One that was interrupted at its very start doesn’t know its
 * image yet, while a rollback always knows its version.
 */
export const hasBegun = ({ deployment }: Pick<Stage10View, 'deployment'>): boolean =>
  deployment !== null && (deployment.image !== null || deployment.rollbackOf !== null)

/** What can be done about a release that was interrupted: retry it, or undo what it has changed. */
export function waysAfterInterruption(state: Stage10View) {
  const { deployment, upstream } = state
  const previousVersion = versionBefore(state)
  // Somebody rolled back to get away from a bad version, so they will rather retry than undo.
  const isRollback = deployment?.rollbackOf != null
  // When new code was approved meanwhile, the interrupted version must not go out any more.
  const isLocked = upstream !== null && upstream.status !== 'done'
  return {
    isRollback,
    canRetry: (isRollback || !isLocked) && hasBegun(state),
    undoLabel: previousVersion ? `Put ${nameOf(state, previousVersion)} back` : 'Undo the release',
  }
}
