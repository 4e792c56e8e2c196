/*
 * Drives the template handlers through the channels that the screens use, and calls `clean`
 * directly for the finer rules on stages and loops. The round trip and the file warnings get their
 * answers from the services that `testScreens` starts, while the refusals and the outdated service
 * run against the canned reply of `strangeService`. `LOOP` is the shared sample, and variants of
 * it are spread into new objects, so its own values stay the same.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { shell } from '../../core/shell'
import { must, strangeService } from '../../session/for-tests'
import type { TemplateInput, TemplateStage } from '../../session/records'
import { testScreens, testShell } from '../for-tests'
import { clean } from './clean'
import { registerTemplatesHandlers } from './templates'

/**
 * The id is the name in lower case, so `LOOP` can refer to 'Wishes' as 'wishes'. `more` comes last
 * and overrides the defaults.
 */
const stage = (kind: TemplateStage['kind'], name: string, more: Partial<TemplateStage> = {}) => ({
  id: name.toLowerCase(),
  kind,
  name,
  artifactName: `${name}.md`,
  tools: ['claude_code'],
  gate: 'approval' as const,
  maxAttempts: 1,
  mode: null,
  ...more,
})

/**
 * References use the ids from before cleaning: 'idea' is stored as 'idea--landing' because of its
 * mode, and the loop's lists have to follow. The accents, and the ': ' and ' #' in a phase's name,
 * which mean something in YAML, must survive the file.
 */
const LOOP: TemplateInput = {
  name: 'Équipe Café — Web',
  description: 'Round and round',
  isDefault: false,
  kind: 'loop',
  loop: {
    reentryStageId: 'wishes',
    trigger: 'manual',
    carryOver: 'approved_artifacts',
    firstIterationStageIds: ['idea'],
    phases: [
      {
        id: 'phs_1',
        name: 'Plan',
        stageIds: ['idea', 'wishes'],
        onFailure: { action: 'pause', returnToStageId: null, maxAttempts: null },
      },
      {
        id: 'phs_2',
        name: 'Test: all #1',
        stageIds: ['trial'],
        onFailure: { action: 'return', returnToStageId: 'wishes', maxAttempts: 4 },
      },
    ],
  },
  stages: [
    stage('premise', 'Idea', { mode: 'landing' }),
    stage('features', 'Wishes', { gate: 'auto' }),
    stage('testing', 'Trial', { gate: 'pause_on_failure', maxAttempts: 3 }),
  ],
}

test('a template is saved, edited, published and comes back from its file as it was', async () => {
  const { ask, shell, userData } = await testScreens(registerTemplatesHandlers)
  const draft = must(await ask('templates:create', LOOP))
  expect(draft).toMatchObject({ status: 'draft', version: 1, stages: [{ id: 'idea--landing' }, {}, {}] })
  const edited = must(await ask('templates:update', draft.id, 1, { ...LOOP, description: 'On and on' }))
  expect(edited.version).toBe(2)
  // The edit above made version 2, so another one that still claims version 1 is refused.
  expect(await ask('templates:update', draft.id, 1, LOOP)).toMatchObject({
    error: { code: 'precondition_failed' },
  })
  expect(await ask('templates:publish', draft.id, 1)).toMatchObject({
    error: { code: 'precondition_failed' },
  })
  expect(must(await ask('templates:publish', draft.id, 2)).status).toBe('published')
  expect(must(await ask('templates:list')).map(({ name }) => name)).toEqual([LOOP.name, 'Standard MVP'])

  const asked: unknown[] = []
  const { save } = shell.dialogs
  shell.dialogs.save = (question, over) => {
    asked.push(question)
    return save(question, over)
  }
  // No answer is queued yet, so the dialog counts as canceled: a success with null, not a failure.
  expect(must(await ask('templates:exportYaml', draft.id, LOOP.name))).toBeNull()
  mkdirSync(shell.app.path('downloads'))
  const path = join(userData, 'Downloads', 'mine.yaml')
  shell.answers.push(path)
  expect(must(await ask('templates:exportYaml', draft.id, LOOP.name))).toBe(path)
  expect(asked[0]).toEqual({
    title: 'Export template as YAML',
    button: 'Export',
    path: join(userData, 'Downloads', 'equipe-cafe-web.pipeline.yaml'),
    filters: [{ name: 'YAML', extensions: ['yaml', 'yml'] }],
  })
  expect(shell.done).toEqual([`reveal ${path}`])

  const { input, warnings } = must(await ask('templates:importYaml', readFileSync(path, 'utf8')))
  // The comparison is with the cleaned `edited`, not with `LOOP`, whose ids lack the modes. Id,
  // status and version stay out, since an import yields only a template's input.
  const { name, description, isDefault, kind, loop, stages } = edited
  expect(input).toEqual({ name, description, isDefault, kind, loop, stages })
  expect(warnings).toEqual([])
})

test('a file says what can’t be read in it', async () => {
  const { ask } = await testScreens(registerTemplatesHandlers)
  const file =
    'apiVersion: plovin/v1\nspec:\n  stages:\n    - kind: premise\n      tools: [claude_code, magic]\n'
  expect(must(await ask('templates:importYaml', file)).warnings).toEqual([
    { field: 'spec.stages.0.tools.1', issue: 'magic is not a known tool and was left out', line: 5 },
  ])
  expect(await ask('templates:importYaml', file.replace('premise', 'magic'))).toMatchObject({
    error: { code: 'validation_failed', data: { issues: [{ field: 'spec.stages.0.kind', line: 4 }] } },
  })
})

test('what can’t be a template or a file of one isn’t even sent', async () => {
  const { ask } = testShell(registerTemplatesHandlers)
  const asked = await strangeService(() => ({ body: '{}' }))
  const refusal = (message: string) => ({ error: { code: 'validation_failed', message } })
  expect(await ask('templates:create', { ...LOOP, name: ' ' })).toMatchObject(
    refusal('Give the template a name.'),
  )
  expect(await ask('templates:importYaml', '\n')).toMatchObject(refusal('The file is empty.'))
  // 'é' takes two bytes in UTF-8: 133,120 characters are below the limit of 262,144, but their
  // 266,240 bytes are above it. So this is refused only if bytes are counted.
  expect(await ask('templates:importYaml', 'é'.repeat(130 * 1024))).toMatchObject(
    refusal('The file is larger than 256 KB. A template file is much smaller than that.'),
  )
  expect(asked).toEqual([])
})

test('a service that can’t do this yet is named as the reason', async () => {
  const { ask, userData } = testShell(registerTemplatesHandlers)
  const body = '{"error":{"code":"not_found","message":"Route not found"}}'
  await strangeService(() => ({ status: 404, body }))
  expect(await ask('templates:list')).toMatchObject({ error: { code: 'templates_unsupported' } })
  const unsupported = { error: { code: 'templates_yaml_unsupported' } }
  expect(await ask('templates:importYaml', 'a: 1')).toMatchObject(unsupported)
  // The export asks for a path before it turns to the service, so the dialog must give one here.
  shell().dialogs.save = async () => join(userData, 'a.yaml')
  expect(await ask('templates:exportYaml', 'tpl_1', '')).toMatchObject(unsupported)
})

const cleaned = (input: object) => must(clean({ name: 'T', ...input }))

test('choices that a stage can’t have become the nearest possible ones', () => {
  // '7' is read as a number and capped at 3 like 7. 0, 'many' and null fall back to 1, and 2.5
  // rounds up to 3.
  const attempts = [7, '7', 0, 'many', 2.4, 2.5, null].map(maxAttempts => ({ kind: 'features', maxAttempts }))
  expect(cleaned({ stages: attempts }).stages.map(({ maxAttempts }) => maxAttempts)).toEqual([
    3, 3, 1, 1, 2, 3, 1,
  ])
  const [fresh, plain] = cleaned({
    stages: [
      { kind: 'premise', mode: 'landing', tools: ['vask', 'vask'], gate: 'none' },
      { id: 'one--quick', kind: 'features', mode: 'quick' },
    ],
  }).stages
  expect(fresh).toMatchObject({
    id: expect.stringMatching(/^stg_[0-9a-f]{20}--landing$/),
    tools: ['vask'],
    gate: 'approval',
  })
  // 'quick' isn't a mode of this kind, so the mode becomes null and its suffix leaves the id too.
  expect(plain).toMatchObject({ id: 'one', mode: null })
})

test('a loop only names stages that there are', () => {
  const stages = [{ id: 'a', kind: 'premise', mode: 'landing' }, { kind: 'features' }]
  const loopOf = (loop: object) => cleaned({ kind: 'loop', stages, loop }).loop
  expect(cleaned({ kind: 'linear', stages, loop: LOOP.loop }).loop).toBeNull()
  // 'x' is no stage, so the reentry falls back to the first one. The chosen list becomes empty,
  // not undefined, and that forces `carryOver` to 'none' although the value sent is allowed.
  expect(
    loopOf({ reentryStageId: 'x', firstIterationStageIds: ['x'], carryOver: 'approved_artifacts' }),
  ).toEqual({
    reentryStageId: 'a--landing',
    trigger: 'production_approval',
    carryOver: 'none',
    firstIterationStageIds: [],
    phases: [],
  })
  // 'skip' isn't allowed and becomes 'pause', which drops the target and the attempts. For
  // 'return', 9 is capped at 5, missing attempts become 3, and 0 becomes 1, because it is a number
  // and not a missing value.
  const rules = [
    { action: 'skip', returnToStageId: 'a', maxAttempts: 2 },
    { action: 'return', returnToStageId: 'a', maxAttempts: 9 },
    { action: 'return', returnToStageId: 'x' },
    { action: 'return', maxAttempts: 0 },
  ]
  const phases = loopOf({ phases: rules.map(onFailure => ({ stageIds: ['a', 'x'], onFailure })) })?.phases
  expect(phases?.map(({ onFailure }) => onFailure)).toEqual([
    { action: 'pause', returnToStageId: null, maxAttempts: null },
    { action: 'return', returnToStageId: 'a--landing', maxAttempts: 5 },
    { action: 'return', returnToStageId: null, maxAttempts: 3 },
    { action: 'return', returnToStageId: null, maxAttempts: 1 },
  ])
  expect(phases?.[1]).toMatchObject({
    id: expect.stringMatching(/^phs_2_[0-9a-f]{12}$/),
    stageIds: ['a--landing'],
  })
})
