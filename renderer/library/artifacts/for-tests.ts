/** A project in the middle of its pipeline, with all that it has produced, for the tests of what shows it. */
import type { Artifact, ArtifactVersion, StageStatus } from '../../../main/session/records'
import type { answer } from '../../for-tests/fake-bridge'
import { ok, openProjectScreen } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { ago, artifactOf, runOf } from '../../stage-screens/for-tests'
import { review } from '../../stage-screens/implementation/for-tests'

/**
 * Puts the given statuses after a row of finished stages: done(2, 'needs_review') gives done,
 * done, needs_review.
 */
const done = (count: number, ...then: StageStatus[]): StageStatus[] => [...Array(count).fill('done'), ...then]

/**
 * Five stages are done and the sixth, the build, waits for a review.
 */
export const BUILDING = projectOf(stagesOf(done(5, 'needs_review')))

/**
 * The id comes from the file name, so two artifacts with the same name need an id of their own in
 * the last argument. What is passed there wins over the defaults, as it is spread last.
 */
const approved = (fileName: string, stageNumber: number, version: number, more: Partial<Artifact> = {}) =>
  artifactOf(fileName, version, {
    id: `art_${fileName}`,
    stageNumber,
    approval: 'approved',
    approvedAt: '2026-03-05T14:07:00Z',
    updatedAt: ago(stageNumber * 700),
    ...more,
  })

/**
 * Holds logo.svg twice: version 2 as approved, and version 1 as superseded under the id art_old.
 * Without that id both would be art_logo.svg, and a lookup by id would find the first for either.
 */
export const ARTIFACTS: Artifact[] = [
  approved('brainstorm.md', 1, 2),
  approved('SPEC.md', 1, 4),
  approved('PRODUCT.md', 2, 1),
  approved('logo.svg', 3, 2, { contentType: 'image/svg+xml', sizeBytes: 1830 }),
  approved('logo.svg', 3, 1, { id: 'art_old', contentType: 'image/svg+xml', approval: 'superseded' }),
  approved('design.pen', 4, 3, { contentType: 'application/octet-stream', sizeBytes: 4_810_000 }),
  approved('Build-plan.md', 5, 1),
]

/**
 * The age shrinks as the version grows, so that later versions are newer: version 1 gets ago(900)
 * and version 4 ago(600). From version 10 on the argument is no longer above zero.
 */
export const versionOf = (version: number, more: Partial<ArtifactVersion> = {}): ArtifactVersion => ({
  version,
  note: `Run #${version}`,
  producedByRunId: 'run_1',
  approval: 'approved',
  sizeBytes: 4000,
  createdAt: ago(100 * (10 - version)),
  ...more,
})

/**
 * Newest first, as the history expects: versionsUpTo(3) gives 3, 2, 1. The fake answer below asks
 * for as many as the artifact's current version, and for one if it doesn't know the id.
 */
export const versionsUpTo = (newest: number) =>
  Array.from({ length: newest }, (_, index) => versionOf(newest - index))

/** The next window opens on its artifacts. */
export const openArtifacts = (answers: Parameters<typeof answer>[0] = {}) =>
  openProjectScreen('/artifacts', {
    'pipeline:get-project': () => ok(BUILDING),
    'pipeline:get-artifacts': () => ok(ARTIFACTS),
    'pipeline:artifact-producers': (_, ids) =>
      ok(Object.fromEntries(ids.map(id => [id, { runId: 'run_1', engine: 'claude_code' as const }]))),
    'pipeline:stage06-state': () => ok(review),
    'pipeline:get-artifact-versions': id =>
      ok(versionsUpTo(ARTIFACTS.find(artifact => artifact.id === id)?.currentVersion ?? 1)),
    'pipeline:get-run': () => ok(runOf(4, { status: 'done', durationMs: 245_000 })),
    'pipeline:list-stage-runs': () => ok([runOf(4, { status: 'done' })]),
    'pipeline:stage-git': (projectId, stageNumber) =>
      ok({
        projectId,
        stageNumber,
        base: 'main',
        checkout: '~/Plovin/tidewatch',
        branch: `plovin/stage-0${stageNumber}`,
        exists: false,
        current: false,
        merged: true,
        head: null,
        commits: 0,
        unpushed: 0,
        commitUrl: null,
        error: null,
        busy: null,
        branchUrl: 'https://github.com/halden/tidewatch/commits/main',
      }),
    'comments:list': () => ok([]),
    'integrations:list': () => ok([]),
    ...answers,
  })
