// AI teammates that carry a project on while a person looks at it and approves.

import { expect, test } from 'vitest'
import { openBegunProject } from './begun-project'
import { picture } from './picture'

test('a teammate begins what they are given, and the next one as soon as that is approved', async () => {
  const { application, project } = await openBegunProject({
    approved: {
      premise: ['SPEC.md', '# Guest Book\n\nGuests leave a greeting that the host looks after.\n'],
    },
    next: ['features', 'phase_breakdown'],
    files: { 'README.md': '# Guest Book\n' },
    env: { PLOVIN_TEAM_WATCH: '1' },
  })
  const { page } = application
  const [, quill] = await page.evaluate(async () => {
    const { agenticTeam } = window.plovin!
    const more = { prompt: '', skills: [], tools: ['claude_code'], pairedMemberId: null }
    const team = [
      { preset: 'orchestrator', name: 'Atlas', roleTitle: 'Orchestrator', owns: [] },
      { preset: 'product', name: 'Quill', roleTitle: 'Product manager', owns: [2] },
      { preset: 'planner', name: 'Compass', roleTitle: 'Planner', owns: [3] },
    ]
    const ids: string[] = []
    for (const mate of team) {
      const created = await agenticTeam.create({ ...mate, ...more })
      if (!created.ok) throw new Error(created.error.message)
      ids.push(created.data.id)
    }
    return ids
  })
  await page.evaluate(work => window.plovin!.agenticTeam.assign(work), {
    teammateId: quill!,
    projectId: project.id,
    stageNumber: 2,
  })
  const approve = page.getByRole('button', { name: 'Approve PRODUCT.md' }).and(page.locator(':enabled'))
  await approve.waitFor()
  await picture(page, 'teammate-features')
  await approve.click()

  await page.getByText('Started automatically after stage 02').waitFor()
  await page.getByRole('button', { name: 'Approve Build-plan.md' }).waitFor()
  await picture(page, 'teammate-plan')
  const board = async () => {
    const read = await page.evaluate(() => window.plovin!.agenticTeam.overview())
    return read.ok ? read.data.board.waitingOnHuman.map(each => each.teammateName) : []
  }
  await expect.poll(board, { timeout: 30_000 }).toEqual(['Compass'])
  expect(await application.quit()).toBe(0)
}, 180_000)
