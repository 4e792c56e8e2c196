/*
 * Writes pipelines as YAML, reads them back, and checks what the reader accepts, leaves out or
 * refuses. The round trip is compared by digest, and bad texts go through `problemsOf`, which
 * hands back the thrown refusal as a value. The expected lines count from 1, so they depend on the
 * exact layout of each text.
 */
import { expect, test } from 'vitest'
import type { TemplateLoop } from '../../main/session/records'
import type { Refusal } from '../http/refusal'
import { readPipelineFile, writePipelineFile } from './pipeline-yaml'
import { digestOf, pipelineOfTemplate } from './rules/pipeline-form'
import { STANDARD } from './template-store'

const loop: TemplateLoop = {
  reentryStageId: 'features',
  trigger: 'manual',
  carryOver: 'approved_artifacts',
  phases: [
    {
      id: 'phs_1',
      name: 'Test: "all"',
      stageIds: ['testing'],
      onFailure: { action: 'return', returnToStageId: 'implementation', maxAttempts: 2 },
    },
  ],
}

test.each([null, loop])('a written pipeline reads back as the same one', loop => {
  // The writer drops a mode of null, so the digests agree only if a missing mode counts the same
  // as null.
  const stages = STANDARD.map(stage => ({
    ...stage,
    mode: stage.kind === 'testing' ? ('quick' as const) : null,
  }))
  const pipeline = pipelineOfTemplate({ kind: loop ? 'loop' : 'linear', stages, loop })
  const text = writePipelineFile({ name: 'Ünï: #1', description: '' }, pipeline)
  const { template, warnings } = readPipelineFile(`# mine\n${text}`)
  expect(warnings).toEqual([])
  expect(template.name).toBe('Ünï: #1')
  expect(digestOf(pipelineOfTemplate(template))).toBe(digestOf(pipeline))
})

test('a few words are a pipeline, and what is not known is left out with its line', () => {
  const { template, warnings } = readPipelineFile(`apiVersion: plovin/v1
spec:
  stages:
    - kind: premise
    - kind: testing
      tools: [semgrep, magic, semgrep]
      colour: red
`)
  expect(template.stages).toMatchObject([
    { kind: 'premise', name: 'Premise / Need', gate: 'approval' },
    { kind: 'testing', tools: ['semgrep'], gate: 'pause_on_failure', maxAttempts: 2 },
  ])
  // The unknown field comes first, since a stage's field names are checked before its tools.
  // `tools.1` counts in the list as written, before `magic` and the second `semgrep` are dropped.
  expect(warnings).toEqual([
    { field: 'spec.stages.1.colour', issue: expect.any(String), line: 7 },
    { field: 'spec.stages.1.tools.1', issue: expect.stringContaining('magic'), line: 6 },
  ])
})

const head = 'apiVersion: plovin/v1\nspec:\n'
test.each([
  ['a wrong kind', `${head}  stages:\n    - kind: premise\n    - kind: dance`, 'spec.stages.1.kind', 5],
  ['a wrong gate', `${head}  stages:\n    - kind: premise\n      gate: open`, 'spec.stages.0.gate', 5],
  ['no stages', `${head}  stages: []`, 'spec.stages', 3],
  [
    'an unknown stage in the loop',
    `${head}  kind: loop\n  loop: { reentryStageId: x }\n  stages:\n    - kind: premise`,
    'spec.loop.reentryStageId',
    4,
  ],
  ['a field that is there twice', `${head}  kind: linear\n  kind: loop\n  stages: []`, 'kind', 4],
  ['broken YAML', 'a: [1', 'file', 1],
  ['a list', '- 1', 'file', 1],
  ['a text that unfolds without end', bomb(), 'file', 1],
])('%s is an issue with its line', (_what, text, field, line) => {
  expect(problemsOf(text)).toMatchObject({
    code: 'validation_failed',
    data: { issues: expect.arrayContaining([{ field, issue: expect.any(String), line }]) },
  })
})

test('a later version is told apart from a broken file', () => {
  // `spec: {}` lacks stages too, but the version is checked first and decides the code.
  expect(problemsOf('apiVersion: plovin/v9\nspec: {}')).toMatchObject({
    code: 'template_version_unsupported',
    data: { issues: [{ field: 'apiVersion', line: 1 }] },
  })
})

function problemsOf(text: string): Refusal {
  try {
    readPipelineFile(text)
  } catch (error) {
    return error as Refusal
  }
  // Stands after the try: inside it, the catch would return this error as if it were a refusal.
  throw new Error('It was read.')
}

/**
 * Each list after the first names the one before it nine times: `b` unfolds to 9 x, `c` to 81 and
 * `j` to 9^9, about 387 million, from ten short lines.
 */
function bomb(): string {
  const names = 'abcdefghij'.split('')
  const lists = names.slice(1).map((name, at) => `${name}: &${name} [${Array(9).fill(`*${names[at]}`)}]`)
  return ['a: &a [x]', ...lists].join('\n')
}
