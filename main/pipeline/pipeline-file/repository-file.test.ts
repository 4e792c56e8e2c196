/*
 * Checks what is reported about the pipeline file of a repository on GitHub before a project
 * exists: a valid file, a faulty one, none, or a failed request.
 */
import { expect, test } from 'vitest'
import { config, setConfig } from '../../core/config'
import { testGitHub } from '../../git/github/for-tests'
import { must } from '../../session/for-tests'
import { testScreens } from '../for-tests'
import { registerPipelineFileHandlers } from './handlers'

const FILE = '.vask/pipeline.yaml'
const VALID =
  'apiVersion: plovin/v1\nmetadata: {name: Small}\nspec: {stages: [{kind: premise}, {kind: features}]}\n'

test('the pipeline that a repository brings along is read before there is a project', async () => {
  const { ask } = await testScreens(registerPipelineFileHandlers)
  const services = config()
  const github = await testGitHub()
  // testGitHub comes in between, so the earlier address of the pipeline service is put back for
  // reading the YAML.
  setConfig({ ...config(), pipelineApiUrl: services.pipelineApiUrl })
  const repository = await github.addRepository('acme/shop', { [FILE]: VALID })
  const read = async (branch = '', name = 'acme/shop') =>
    must(await ask('pipeline:repository-pipeline-file', name, branch))

  expect(await read()).toEqual({
    status: 'valid',
    content: VALID,
    name: 'Small',
    kind: 'linear',
    stageCount: 2,
    warnings: [],
  })
  const onBranch = async (content: string | null) => {
    await repository.commit({ [FILE]: content }, { branch: 'work/new' })
    // The blanks around the branch name must not matter.
    return read(' work/new ')
  }
  expect(await onBranch('apiVersion: plovin/v2\n')).toMatchObject({
    status: 'invalid',
    issues: [{ field: 'apiVersion', line: 1 }],
  })
  expect(await onBranch('apiVersion: plovin/v1\nspec: {stages: []}\n')).toMatchObject({ status: 'invalid' })
  // Two characters and 262,144 more make 262,146, just above 256 KB.
  expect(await onBranch(`# ${'x'.repeat(256 * 1024)}`)).toEqual({
    status: 'invalid',
    message: 'The file is larger than 256 KB. A template file is much smaller than that.',
    issues: [],
  })
  // Blank content counts as no file, and so does null below, which removes it.
  expect(await onBranch(' \n')).toEqual({ status: 'none' })
  expect(await onBranch(null)).toEqual({ status: 'none' })

  const before = github.calls().length
  // Each of these fails the REPOSITORY pattern, the last one because of its question mark. The
  // answer comes before GitHub is asked, so the number of calls stays the same.
  for (const name of ['', 'acme', 'acme/shop/x', '../user?x']) {
    expect(await read('', name)).toEqual({ status: 'none' })
  }
  expect(github.calls()).toHaveLength(before)
  await github.disconnect()
  // A failed request is an error, so it can't be mistaken for a repository without the file.
  expect(await ask('pipeline:repository-pipeline-file', 'acme/shop', '')).toMatchObject({
    error: { code: 'github_failed' },
  })
})
