// Saves artifacts to the user's disk: one, all of a project, or what has changed between two versions. It also saves the changes of a
// pull request.

import { mkdir, rm } from 'node:fs/promises'
import { join, parse } from 'node:path'
import { nameSlug, pad2 } from '../../../common/texts'
import { newFolder } from '../../core/new-folder'
import { tildify } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import { pullRequestDiff } from '../../git/github'
import { call, getArtifactDiff, getArtifacts, getProject, path, streamBytes } from '../../session'
import type { Artifact, Stage } from '../../session/records'
import type { ShellWindow } from '../../shell/types'
import { safeName } from './names'
import { reveal, saveAs, writeWhole } from './save'

export const getArtifact = (id: string) => call<Artifact>('GET', path`/artifacts/${id}`)

/**
 * Gets the content, not the record. Callers hand it over inside a function, so it is the saving
 * code that decides when the request starts.
 */
const contentOf = (id: string) => streamBytes(path`/artifacts/${id}/content`)

const nameOf = ({ fileName }: Artifact) => safeName(fileName, 'artifact')

/** Answers where the file is, as all functions here. Null: the user has closed the dialog. */
export async function download(over: ShellWindow, id: string): Promise<Result<string | null>> {
  const artifact = await getArtifact(id)
  if (!artifact.ok) return artifact
  const name = nameOf(artifact.data)
  return saveAs(over, { title: `Save ${name}`, name }, () => contentOf(id))
}

export async function downloadDiff(
  over: ShellWindow,
  id: string,
  from: number,
  to: number,
): Promise<Result<string | null>> {
  // The values are converted and checked at run time, whatever their declared types: "2" becomes
  // 2, while null becomes 0 and undefined becomes NaN, and both of those are refused.
  const versions = [Number(from), Number(to)] as const
  if (!versions.every(version => Number.isInteger(version) && version >= 1)) {
    return fail('validation_failed', 'Pick two versions.')
  }

  // The record is needed only for the file's name. The diff itself is asked for by id.
  const artifact = await getArtifact(id)
  if (!artifact.ok) return artifact

  // For an artifact whose name comes out as SPEC.md, versions 1 and 3 give "SPEC-v1-v3.diff":
  // parse() drops the old extension.
  const [older, newer] = versions.map(version => `v${version}`)
  const question = {
    title: `Save the changes ${older} → ${newer}`,
    name: `${parse(nameOf(artifact.data)).name}-${older}-${newer}.diff`,
  }
  return saveAs(over, question, async () => {
    const diff = await getArtifactDiff(id, ...versions)
    if (!diff.ok) return diff
    // Pictures and very long texts aren't compared.
    return diff.data.patch
      ? ok(diff.data.patch)
      : fail('invalid_state', `${older} and ${newer} can’t be compared line by line.`)
  })
}

/**
 * Anchored at both ends, so only the address of the pull request itself fits, with or without a
 * closing slash. One that goes on to a tab such as "/files" doesn't.
 */
const PULL_URL = /^https:\/\/github\.com\/([\w.-]+)\/([\w.-]+)\/pull\/(\d+)\/?$/

export async function downloadPullRequestDiff(
  over: ShellWindow,
  url: string,
): Promise<Result<string | null>> {
  // When nothing matches, the empty list leaves `number` undefined, and that alone tells that the
  // address was wrong.
  const [, owner, repository, number] = PULL_URL.exec(String(url).trim()) ?? []
  if (!number) return fail('validation_failed', 'Only GitHub pull requests can be downloaded.')
  const question = { title: `Save pull request #${number}`, name: `${repository}-pr-${number}.diff` }
  return saveAs(over, question, async () => {
    const diff = await pullRequestDiff(`${owner}/${repository}`, Number(number))
    // The message is kept, but the failure gets the code `github_error` in place of its own.
    return diff.ok ? diff : fail('github_error', diff.error.message)
  })
}

/** Saves all artifacts of a project that no newer file has replaced, in a folder for each stage. */
export async function downloadAll(over: ShellWindow, projectId: string): Promise<Result<string | null>> {
  // Both requests run at the same time. If both fail, the project's error is the one reported.
  const [project, listed] = await Promise.all([getProject(projectId), getArtifacts(projectId)])
  if (!project.ok) return project
  if (!listed.ok) return listed
  const artifacts = listed.data.filter(({ approval }) => approval !== 'superseded')
  if (!artifacts.length) return fail('invalid_state', 'There are no artifacts to download yet.')

  let target: string
  try {
    const question = { title: 'Save every artifact', button: 'Save here' }
    const chosen = await shell().dialogs.chooseFolder(question, over)
    if (!chosen) return ok(null)
    // The artifacts go into a folder of their own below the chosen one. That matters at the end:
    // `target` is deleted with all its contents when nothing could be saved, so it must never be
    // the chosen folder itself.
    target = await newFolder(chosen, `${nameSlug(project.data.name, 'project')}-artifacts`)
  } catch (error) {
    return fail('save_failed', `Couldn’t save the artifacts: ${(error as Error).message}`)
  }

  const missingFiles: string[] = []
  const takenPaths = new Set<string>()
  // One after the other, because each artifact has to see the paths taken by those before it. A
  // failure is noted and the rest are still tried.
  for (const artifact of artifacts) {
    const stage = project.data.stages.find(({ number }) => number === artifact.stageNumber)
    const folder = join(target, stageFolder(artifact.stageNumber, stage))
    const problem = await saveInto(folder, artifact, takenPaths)
    if (problem !== null) missingFiles.push(`${artifact.fileName} (${problem})`)
  }

  const notes = missingFiles.join('; ')
  const savedCount = artifacts.length - missingFiles.length
  // Leaves no empty folders behind when every artifact has failed. An error while deleting is
  // dropped, so that the user reads why the saving failed.
  if (!savedCount) {
    await rm(target, { recursive: true, force: true }).catch(() => {})
    return fail('save_failed', `Couldn’t save the artifacts: ${notes}`)
  }
  reveal(target)
  const place = tildify(target)
  // With 5 artifacts of which 2 failed, the answer is a `partial` failure that says "Saved 3 of
  // 5". The three files stay on disk and the folder is still shown.
  return missingFiles.length
    ? fail('partial', `Saved ${savedCount} of ${artifacts.length} artifacts to ${place}. Missing: ${notes}`)
    : ok(place)
}

/**
 * The number in front keeps two stages with the same name in separate folders. A stage that the
 * project doesn't list still gets a folder, with an empty name handed to nameSlug.
 */
const stageFolder = (number: number, stage: Stage | undefined) =>
  `${pad2(number)}-${nameSlug(stage?.name ?? '', 'stage')}`

/**
 * Saves one artifact, and answers what went wrong. Null: nothing. `takenPaths` has the files that were saved before: of
 * two artifacts with the same name, each gets its own.
 */
async function saveInto(folder: string, artifact: Artifact, takenPaths: Set<string>): Promise<string | null> {
  const name = safeName(artifact.fileName, artifact.id)
  // Compared in lower case, since some disks take SPEC.md and spec.md for the same file and the
  // second would replace the first. The later one is saved with its artifact's id in front.
  const key = join(folder, name).toLowerCase()
  const file = join(folder, takenPaths.has(key) ? `${artifact.id}-${name}` : name)
  takenPaths.add(key)
  try {
    // With `recursive`, a folder that already exists is no error, which is needed as the artifacts
    // of a stage share one.
    await mkdir(folder, { recursive: true })
    const saved = await writeWhole(file, () => contentOf(artifact.id))
    return saved.ok ? null : saved.error.message
  } catch (error) {
    // A thrown error becomes text like any other problem, so one bad file can't end the loop in
    // downloadAll.
    return (error as Error).message
  }
}
