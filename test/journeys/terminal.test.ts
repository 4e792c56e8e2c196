import { expect, test } from 'vitest'
import { openWorld, signIn, startApplication } from './application'
import { endlessAgent } from './endless-agent'

test('Ctrl+C in the terminal and closing it ask first, and the agent works until the user has answered', async () => {
  const world = await openWorld()
  // The real npm runs in the terminal: who hears that the terminal is closed depends on it, and on whether it survives Ctrl+C.
  const agent = endlessAgent(world)
  const { page, process: terminal } = await startApplication({ world, terminal: true, env: agent.env })

  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('heading', { name: 'No projects yet' }).waitFor()

  await agent.begin(page)
  await agent.answer(page, () => terminal.stdin?.write('\x03'), 'Keep working')
  await agent.answer(page, () => terminal.kill('SIGKILL'), 'Quit anyway')

  await expect.poll(agent.isAtWork).toBe(false)
})
