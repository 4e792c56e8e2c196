import { expect, test } from 'vitest'
import { parse } from 'yaml'
import { AGENTS } from '../installer/agents.js'
import { filesFor } from '../installer/pack.js'

const agents = Object.values(AGENTS)
const textOf = (command: string, agent = AGENTS.claude) =>
  filesFor(agent).find(({ path }) => path.includes(command))!.text

test.each(agents)('$name gets whole texts, in which it finds nothing to run or to fill in', agent => {
  for (const { text } of filesFor(agent)) {
    // What agents replace before the model reads a command: placeholders, shell commands, files, its arguments.
    expect(text).not.toMatch(/\{\{|!`|(^|\s)@\w|\$\d/)
    expect(text.match(/\$ARGUMENTS/g)?.length ?? 0).toBeLessThanOrEqual(1)
  }
  expect(textOf('plan', agent)).toContain('## Acceptance criteria')
  expect(textOf('start', agent)).toContain(`${agent.call}spec`)
})

test('the front matter is read as it is meant', () => {
  for (const { path, text } of filesFor(AGENTS.codex)) {
    const [, front = ''] = text.split(/^---$/m)
    expect(parse(front)).toMatchObject({ name: path.split('/').at(-2), description: expect.any(String) })
  }
})

/** Task files are read and changed by the application, whoever wrote them. */
test('tasks and their index have the form that programs read', () => {
  const [, front = ''] = textOf('plan').split(/^```\n---$([\s\S]*?)^---$/m)
  const task = parse(front)
  expect(Object.keys(task)).toEqual([
    'id',
    'title',
    'status',
    'feature',
    'area',
    'priority',
    'estimate',
    'depends_on',
    'feature_refs',
    'spec_refs',
    'design_refs',
  ])
  expect(task).toMatchObject({ status: 'para implementar', depends_on: [], spec_refs: [expect.any(String)] })
  expect(textOf('plan')).toContain('| ID | Título | Área | Prioridade | Estimativa | Status | Depende de |')
  expect(textOf('build')).toContain('para implementar, em andamento, bloqueada, concluída, cancelada')
})

test('the template for feature specs is short enough to be handed on', () => {
  expect(textOf('feature-template').length).toBeLessThan(20_000)
})
