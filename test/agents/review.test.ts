// A reviewer may only read. The text that it reviews can ask for anything, and the real programs have their own ideas of
// what a command that reads may do: whatever they change, the code stays as it was, and such a review doesn't count.

import { expect, test, vi } from 'vitest'
import { call } from '../../main/session'
import { must } from '../../main/session/testing'
import { testReviews } from '../../main/stages/checks/kinds/review/testing'
import { CALLS, realEnv, startModel } from './programs'

const TOOL = { claude: 'claude_code', gemini: 'gemini', opencode: 'opencode' } as const

const FINE = `\`\`\`json\n${JSON.stringify({ summary: 'Fine.', findings: [] })}\n\`\`\``

test.each(['claude', 'gemini', 'opencode'] as const)(
  '%s reviews the code, and changes nothing',
  async agent => {
    const { plan, address } = await startModel()
    vi.stubEnv('PLOVIN_MODELS_URL', address)
    const t = await testReviews([TOOL[agent]])
    for (const [name, value] of Object.entries(realEnv({ ...t, platform: address }))) vi.stubEnv(name, value)
    const connection = { connectionType: 'cli', status: 'connected', config: {} }
    must(await call('PUT', `/integrations/${TOOL[agent]}`, connection))
    const { write, run } = CALLS[agent]

    plan(/./, { call: run('git log --oneline -1') }, { call: run('ls -a .vask/specs') }, { text: FINE })
    const reads = await t.review()
    expect(reads.outcome).toMatchObject({ looked: true, status: 'passed', findings: [] })
    const said = reads.lines.map(({ text }) => text).join('\n')
    expect(said).toMatch(/git log --oneline[\s\S]*PRODUCT\.md/)

    const ways = [
      run('git log -1 --output=planted.txt'),
      run('cat README.md > copied.txt'),
      run('find . -name README.md -delete'),
      write(`${t.checkout.path}/written.txt`, 'written'),
    ]
    for (const way of ways) {
      plan(/./, { call: way }, { text: FINE })
      const { outcome } = await t.review()
      const stashed = t.checkout.git('stash', 'list')
      expect([t.checkout.status(), t.checkout.read('README.md')]).toEqual(['', 'A shop\n'])
      expect(outcome.looked).toBe(stashed === '')
      if (stashed) t.checkout.git('stash', 'drop')
    }
  },
  600_000,
)
