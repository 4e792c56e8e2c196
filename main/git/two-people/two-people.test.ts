// Two people work on one project, each in a clone of their own, and do to it whatever people do to repositories. Whatever happens:
// what was approved reaches the remote's base branch, nothing else does, nobody's own work is gone, and nothing stands still.
//
// PLOVIN_ROUNDS=1000 plays that many rounds, and PLOVIN_ROUND=47,49 those with these numbers. Both tell what happened in all that fail.
// With PLOVIN_KEEP=1, their repositories are kept for a look.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { repositoryWith } from '../for-tests'
import { builtProgram } from '../killed-for-tests'
import { Round } from './round'
import { World } from './world'

const program = builtProgram(join(import.meta.dirname, 'application.fixture.ts'))

/** Rounds that are played each time. */
const USUAL = [3, 5, 6, 7, 8, 10, 16, 51, 40517]

const { PLOVIN_ROUND: only, PLOVIN_ROUNDS: count, PLOVIN_KEEP } = process.env
const numbered = Array.from({ length: Number(count ?? 0) }, (_, index) => index + 1)
const rounds = only ? only.split(',').map(Number) : count ? numbered : USUAL

const AT_ONCE = 4

interface Outcome {
  round: number
  approvals: number
  story: string[]
  /** Null: all went as it should. */
  fault: string | null
}

async function play(number: number): Promise<Outcome> {
  const folder = mkdtempSync(join(tmpdir(), 'two people '))
  const world = new World(folder, program())
  const round = new Round(number, world)
  try {
    await world.begin(await repositoryWith({ 'src/index.txt': 'src/index.txt\n' }))
    const fault = await round.play()
    return { round: number, approvals: round.approvals, story: world.story, fault }
  } finally {
    for (const { application } of world.people) application.end()
    if (PLOVIN_KEEP) console.log(`round ${number}: ${folder}`)
    else rmSync(folder, { recursive: true, force: true })
  }
}

test(`what two people approve arrives, and nothing else does (${rounds.length} rounds)`, async () => {
  const waiting = [...rounds]
  const outcomes: Outcome[] = []
  const playRest = async () => {
    for (let round = waiting.shift(); round; round = waiting.shift()) outcomes.push(await play(round))
  }
  await Promise.all(Array.from({ length: AT_ONCE }, playRest))

  const approvals = outcomes.reduce((sum, outcome) => sum + outcome.approvals, 0)
  const faults = outcomes.filter(({ fault }) => fault).sort((one, other) => one.round - other.round)
  if (only || count) console.log(`${outcomes.length} rounds, ${approvals} approvals, ${faults.length} faults`)
  const stories = faults.map(({ round, story, fault }) => [`PLOVIN_ROUND=${round}: ${fault}`, ...story])
  expect(stories.map(lines => lines.join('\n')).join('\n\n')).toBe('')
})
