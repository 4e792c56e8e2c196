/*
 * Runs the clean-up of stage files against the embedded services and real files on disk. Files are
 * written for a deleted project, a live one, one in another workspace and one whose workspace
 * isn't named, and then it is checked which of them are left. The last part stops the services
 * first, so it has to stay at the end.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, test } from 'vitest'
import { must, testServices } from './for-tests'
import { createProject, deleteProject } from './service/projects'
import { removeFilesOfDeleted, removeStageFiles, stageFile } from './stage-files'

test('what is kept for a project goes when the service says that it is gone, and only then', async () => {
  const { stop } = await testServices()
  const source = { mode: 'create', repositoryUrl: 'https://example.com/shop' } as const
  const project = async (repositoryName: string) =>
    must(await createProject({ name: 'Shop', premise: 'Sell', source: { ...source, repositoryName } })).id
  const keep = (folder: 'outbox' | 'steps', id: string, content: object) => {
    const file = stageFile(folder, id, 1)
    mkdirSync(dirname(file), { recursive: true })
    // Each line of an outbox begins anew.
    writeFileSync(file, (folder === 'outbox' ? '\n' : '') + JSON.stringify(content))
    return file
  }
  const here = { workspaceId: null }
  const deleted = await project('acme/shop')
  must(await deleteProject(deleted))
  const gone = [keep('steps', deleted, here), keep('outbox', deleted, here)]
  // The third file names no workspace. That reads as undefined, which isn't null, so its project
  // isn't even asked about.
  const kept = [
    keep('steps', await project('acme/new'), here), // newer than the list
    keep('steps', 'prj_elsewhere', { workspaceId: 'ws_other' }),
    keep('steps', 'prj_unknown', {}),
  ]
  // With an empty list, every project with files of workspace null counts as missing, so the
  // service's answer alone decides.
  await removeFilesOfDeleted(null, [])
  expect([...gone, ...kept].filter(file => existsSync(file))).toEqual(kept)

  removeStageFiles('prj_elsewhere')
  expect(existsSync(kept[1] ?? '')).toBe(true)

  // The same path as the first file in `gone`, written anew. With the services stopped, nothing
  // can answer `not_found`, so the file has to stay.
  const unasked = keep('steps', deleted, here)
  await stop()
  await removeFilesOfDeleted(null, [])
  expect(existsSync(unasked)).toBe(true)
})
