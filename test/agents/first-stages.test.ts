// The first stages with Claude Code itself, and a model that does what a good one would: the commands, the conversation
// that goes on and the documents are as its users have them.

import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { BRAINSTORM, BUILD_PLAN, FEATURES, QUESTIONS, SPEC } from '../doubles/agents/sample-product.mjs'
import { type ModelDouble, makeModel, type Reply } from '../doubles/model'
import type { ProgramDoubles } from '../doubles/programs'
import { startWebDoubles } from '../doubles/web'
import { CHANGE, fromPremiseToBuildPlan, PREMISE } from '../journeys/first-stages'

/** Plans what the model has Claude Code do in each stage: a turn is known by what the agent is told last. */
function planTurns(model: ModelDouble, checkout: string) {
  const turn = (lastMessage: RegExp, ...[first, ...more]: [Reply, ...Reply[]]) => {
    model.plan(lastMessage, first)
    model.plan(/./, ...more)
  }
  const write = (path: string, content: string): Reply => ({
    call: { tool: 'Write', input: { file_path: join(checkout, path), content } },
  })
  const writeSpec = (name: string, content: string) => write(join('.vask', 'specs', name), content)

  const questions = `\`\`\`plovin-questions\n${JSON.stringify(QUESTIONS)}\n\`\`\``

  const old_string = 'sees it on the page.'
  const edit = {
    file_path: join(checkout, '.vask', 'specs', 'SPEC.md'),
    old_string,
    new_string: `${old_string} ${CHANGE}`,
  }

  turn(new RegExp(`<premise>\\s*${PREMISE}`), { text: `One question first.\n\n${questions}` })
  turn(/My answers:[\s\S]*Guests/, writeSpec('brainstorm.md', BRAINSTORM), {
    text: 'The brainstorm is there.',
  })
  turn(/Write the SPEC of the product/, writeSpec('SPEC.md', SPEC), { text: 'The SPEC is there.' })
  turn(/Change request for/, { call: { tool: 'Edit', input: edit } }, { text: `Now it says: ${CHANGE}` })
  const features = writeSpec('features.json', JSON.stringify(FEATURES))
  turn(new RegExp(`<spec>[\\s\\S]*${CHANGE}`), features, { text: 'Two features.' })
  const plan = writeSpec('build-plan.json', JSON.stringify(BUILD_PLAN))
  turn(/<features>[\s\S]*host-sign-in/, plan, { text: 'Two phases.' })

  const task = '---\nid: 001\ntitle: Sign the book\nstatus: para implementar\n---\n'
  const file = write('.vask/tasks/feature-sign-the-book/001-sign.md', task)
  turn(/Prepare phase 1 /, file, { text: 'One task.' })
  turn(/Implement VASK task VASK-1 /, write('book.js', 'book\n'), {
    text: 'Guests can sign.\n\nCOMMIT: feat(book): sign the book',
  })
}

test('Claude Code takes a premise to an approved build plan, and builds a phase of it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'model-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const log = join(folder, 'calls.jsonl')
  const model = makeModel(log)
  const web = await startWebDoubles(log, { model: model.serve })
  onTestFinished(() => web.close())

  const addClaude = (programs: ProgramDoubles) => {
    const home = programs.env.HOME!
    const [bin = ''] = programs.env.PATH!.split(delimiter)
    symlinkSync(join(process.env.PLOVIN_REAL_AGENTS!, 'claude'), join(bin, 'claude'))

    // Claude Code finds the model in its user's settings, where people name a gateway of their own.
    const env = {
      ANTHROPIC_BASE_URL: web.address('model'),
      ANTHROPIC_AUTH_TOKEN: 'key-of-claude',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    }
    mkdirSync(join(home, '.claude'))
    writeFileSync(join(home, '.claude', 'settings.json'), JSON.stringify({ env }))
    planTurns(model, join(home, 'Plovin', 'guest-book'))
  }

  await fromPremiseToBuildPlan(addClaude, undefined, async (page, repository) => {
    await page.getByRole('link', { name: 'Pipeline' }).first().click()
    await page.getByTitle('Open stage 04').click()
    await page.getByRole('button', { name: 'Start implementation' }).first().click()
    await page.getByText('Phase 1 · Book ready for review').waitFor({ timeout: 120_000 })
    expect(await repository.git('log', '-1', '--format=%s', 'plovin/stage-04-phase-1-book')).toBe(
      'feat(book): sign the book',
    )
  })
}, 400_000)
