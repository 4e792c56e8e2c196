/** How a release stands, in the words and choices of its screen. */
import { isAnothers, releaseName } from '../../../common/release-names'
import type { Stage10View } from '../../../main/stages/release/records'
import { pad2 } from '../../ui/format'

/** The steps tell of the newest release, and not of what the next one will do. */
export const isShowingRelease = ({ phase }: Pick<Stage10View, 'phase'>): boolean =>
  ['running', 'interrupted', 'failed', 'live'].includes(phase)

/** A version has passed the tests that isn't in production yet. */
export const hasNewer = ({ image, production }: Pick<Stage10View, 'image' | 'production'>): boolean =>
  image !== null && image.version !== production.live?.version

/** The live version still runs with an older setup than there is here. */
export const asksForRedeploy = ({ changed, isFromHere }: NonNullable<Stage10View['redeploy']>): boolean =>
  Boolean(changed?.length) && isFromHere

/** What people call a version that went out. */
export const nameOf = ({ releases }: Pick<Stage10View, 'releases'>, version: string): string =>
  releaseName(releases, version)

/** What the next release will be called. Its notes may still be those of the one before. */
export function nextName(state: Pick<Stage10View, 'releases' | 'releaseNotes'>, version: string): string {
  const number = state.releaseNotes?.version
  return number && !isAnothers(state.releases, number, version) ? number : version
}

/** The same, with the version that it stands for: a word is typed for exactly that one. */
export function nextInFull(state: Pick<Stage10View, 'releases' | 'releaseNotes'>, version: string): string {
  const name = nextName(state, version)
  return name === version ? version : `${name} (${version})`
}

/** What answered before the newest release began: that is what "Put … back" brings back. Null: nothing did. */
export function versionBefore({
  deployment,
  releases,
}: Pick<Stage10View, 'deployment' | 'releases'>): string | null {
  const earlier = releases.find(
    ({ deploymentId, result }) => deploymentId !== deployment?.deploymentId && result === 'succeeded',
  )
  return earlier?.version ?? null
}

/** Cut off behind its last step: it is live, and only has to be told so. */
export const isThrough = ({ steps }: Pick<Stage10View, 'steps'>): boolean =>
  steps.every(({ status }) => status === 'succeeded' || status === 'skipped')

/** The stage before, unless it is the validation: that one has words of its own. */
export const otherUpstream = ({ upstream }: Pick<Stage10View, 'upstream'>) =>
  upstream && upstream.kind !== 'validation' ? upstream : null

/** “stage 08 (Deploy to test environment)”, “the validation” */
export function awaited(state: Pick<Stage10View, 'upstream'>): string {
  const other = otherUpstream(state)
  return other ? `stage ${pad2(other.number)} (${other.name})` : 'the validation'
}

/** What the notes list: a line each, without its bullet. */
export const notesLines = (body: string): string[] =>
  body
    .split('\n')
    .map(line => line.replace(/^\s*[-*+]\s+/, '').trim())
    .filter(Boolean)

/** Cut off before its first word, a release has nothing to go on with. Where a way back leads is known all the same. */
export const hasBegun = ({ deployment }: Pick<Stage10View, 'deployment'>): boolean =>
  deployment !== null && (deployment.image !== null || deployment.rollbackOf !== null)

/** The ways on from a release that was cut off. */
export function afterCut(state: Stage10View) {
  const { deployment, upstream } = state
  const before = versionBefore(state)
  // A way back leads away from a bad version: to that one nobody wants to return.
  const isWayBack = deployment?.rollbackOf != null
  // New code was approved since: this version doesn’t go out any more.
  const isLocked = upstream !== null && upstream.status !== 'done'
  return {
    before,
    isWayBack,
    canRetry: (isWayBack || !isLocked) && hasBegun(state),
    undo: before ? `Put ${nameOf(state, before)} back` : 'Undo the release',
  }
}
