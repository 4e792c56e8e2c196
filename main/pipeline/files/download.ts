// Takes artifacts, and the differences between their versions, out of the application.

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

const contentOf = (id: string) => streamBytes(path`/artifacts/${id}/content`)

const nameOf = ({ fileName }: Artifact) => safeName(fileName, 'artifact')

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
  const versions = [Number(from), Number(to)] as const
  if (!versions.every(version => Number.isInteger(version) && version >= 1)) {
    return fail('validation_failed', 'Pick two versions.')
  }
  const artifact = await getArtifact(id)
  if (!artifact.ok) return artifact
  const [before, after] = versions.map(version => `v${version}`)
  const question = {
    title: `Save the changes ${before} → ${after}`,
    name: `${parse(nameOf(artifact.data)).name}-${before}-${after}.diff`,
  }
  return saveAs(over, question, async () => {
    const diff = await getArtifactDiff(id, ...versions)
    if (!diff.ok) return diff
    // Pictures and very long texts have no difference to show.
    return diff.data.patch
      ? ok(diff.data.patch)
      : fail('invalid_state', `${before} and ${after} can’t be compared line by line.`)
  })
}

const PULL_URL = /^https:\/\/github\.com\/([\w.-]+)\/([\w.-]+)\/pull\/(\d+)\/?$/

export async function downloadPullRequestDiff(
  over: ShellWindow,
  url: string,
): Promise<Result<string | null>> {
  const [, owner, repository, number] = PULL_URL.exec(String(url).trim()) ?? []
  if (!number) return fail('validation_failed', 'Only GitHub pull requests can be downloaded.')
  const question = { title: `Save pull request #${number}`, name: `${repository}-pr-${number}.diff` }
  return saveAs(over, question, async () => {
    const diff = await pullRequestDiff(`${owner}/${repository}`, Number(number))
    return diff.ok ? diff : fail('github_error', diff.error.message)
  })
}

/** Every artifact of the project that still counts, in a folder for each stage. */
export async function downloadAll(over: ShellWindow, projectId: string): Promise<Result<string | null>> {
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
    target = await newFolder(chosen, `${nameSlug(project.data.name, 'project')}-artifacts`)
  } catch (error) {
    return fail('save_failed', `Couldn’t save the artifacts: ${(error as Error).message}`)
  }
  const missing: string[] = []
  const taken = new Set<string>()
  for (const artifact of artifacts) {
    const stage = project.data.stages.find(({ number }) => number === artifact.stageNumber)
    const folder = join(target, stageFolder(artifact.stageNumber, stage))
    const problem = await saveInto(folder, artifact, taken)
    if (problem !== null) missing.push(`${artifact.fileName} (${problem})`)
  }

  const notes = missing.join('; ')
  const saved = artifacts.length - missing.length
  if (!saved) {
    await rm(target, { recursive: true, force: true }).catch(() => {})
    return fail('save_failed', `Couldn’t save the artifacts: ${notes}`)
  }
  reveal(target)
  const place = tildify(target)
  return missing.length
    ? fail('partial', `Saved ${saved} of ${artifacts.length} artifacts to ${place}. Missing: ${notes}`)
    : ok(place)
}

const stageFolder = (number: number, stage: Stage | undefined) =>
  `${pad2(number)}-${nameSlug(stage?.name ?? '', 'stage')}`

/** Answers what went wrong. Two artifacts of one name get a file each. */
async function saveInto(folder: string, artifact: Artifact, taken: Set<string>): Promise<string | null> {
  const name = safeName(artifact.fileName, artifact.id)
  const key = join(folder, name).toLowerCase()
  const file = join(folder, taken.has(key) ? `${artifact.id}-${name}` : name)
  taken.add(key)
  try {
    await mkdir(folder, { recursive: true })
    const written = await writeWhole(file, () => contentOf(artifact.id))
    return written.ok ? null : written.error.message
  } catch (error) {
    return (error as Error).message
  }
}
