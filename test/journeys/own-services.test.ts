/*
 * Connects an agent to models that run on the user's computer, then a notes application, and
 * checks that the settings show the result. Doubles stand in for the model server, the notes
 * server, the desktop program and the command line programs. The model server's address is handed
 * over in the environment, so the doubles have to run before the application starts. The order of
 * the steps matters: the models are connected and chosen first, because the agent's test prompt
 * then has to run on them. The program doubles record their calls, which shows the model that was
 * really asked for.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { installDesktopApp } from '../doubles/desktop-app'
import { startObsidian } from '../doubles/obsidian'
import { startOllama } from '../doubles/ollama'
import { programDoubles } from '../doubles/programs'
import { openWorld, signIn, startApplication } from './application'

test('OpenCode runs on the user’s own models, and agents may read their notes', async () => {
  const world = await openWorld()
  const programs = programDoubles(join(world.folder, 'programs'), ['npm', 'opencode'])

  const ollama = await startOllama(join(world.folder, 'models.jsonl'))
  onTestFinished(() => ollama.close())

  // The application looks for Obsidian on this port only.
  const obsidian = await startObsidian({ port: 27124 })
  onTestFinished(() => obsidian.close())

  const app = installDesktopApp(join(world.folder, 'apps'), 'Obsidian/obsidian')
  // In a run that passes, this is the second call, after the one at the end of the test. It is for
  // a test that fails before it gets there, and close has to bear being called twice.
  onTestFinished(() => app.close())

  const application = await startApplication({
    world,
    env: { ...programs.env, PLOVIN_OLLAMA_URL: ollama.url },
  })
  const { page } = application
  // Opens a tool's panel and answers its region, within which the steps below look for things. The
  // button is matched by how its name begins, as more text may follow; the region's name has to
  // match exactly. The name becomes part of a pattern, so it must hold no special characters.
  const open = async (tool: string, name: string) => {
    await page
      .locator(`[data-tool="${tool}"]`)
      .getByRole('button', { name: new RegExp(`^${name}`) })
      .click()
    return page.getByRole('region', { name, exact: true })
  }

  await signIn(page, 'ines@halden.example', 'Halden Works')
  await page.getByRole('link', { name: 'Integrations' }).click()

  const models = await open('ollama', 'Ollama')
  await models.getByText('Model: qwen3-coder:30b').waitFor()
  await models.getByRole('button', { name: 'Connect Ollama' }).click()
  await models.getByText('Connected to the pipeline').waitFor()
  await models.getByRole('radio', { name: /^Ollama/ }).click()
  // The choice may take a moment to be taken over, so the state is polled and not read once.
  await expect.poll(() => models.getByRole('radio', { name: /^Ollama/ }).isChecked()).toBe(true)
  await models
    .getByText(/OpenCode’s provider$/)
    .first()
    .waitFor()

  const agent = await open('opencode', 'OpenCode')
  await agent.getByText('Provider: Ollama · qwen3-coder:30b').waitFor()
  await agent.getByRole('button', { name: 'Run test prompt' }).click()
  await agent.getByText(/^Answered in /).waitFor()

  // The newest run is the one of the test prompt. If there was none, the call is undefined and the
  // expectation fails.
  const lastRun = programs.calls().findLast(({ call }) => call.startsWith('opencode run'))
  expect(lastRun?.call).toContain('--model ollama/qwen3-coder:30b')

  const notes = await open('obsidian', 'Obsidian')
  await notes.getByRole('button', { name: 'Open Obsidian' }).click()
  await notes.getByLabel('API key').fill(obsidian.key)
  await page.keyboard.press('Enter')
  await notes.getByText('2 items at the vault root').waitFor()
  await notes.getByRole('button', { name: 'Connect Obsidian' }).click()
  await notes.getByText('Connected to the pipeline').waitFor()

  // The folder is typed without a slash, and the panel shows it with one: "Work" becomes "Work/".
  await notes.getByText('Export the specs to Obsidian').click()
  await notes.getByLabel('Vault folder').fill('Work')
  await notes.getByRole('button', { name: 'Save', exact: true }).click()
  await notes.getByText('Read · export to Work/').waitFor()

  await page.getByRole('link', { name: 'Settings' }).click()
  await page.getByRole('link', { name: 'AI models' }).click()
  const summary = page.getByRole('region', { name: 'What OpenCode runs on' })
  await summary.getByText('OpenCode runs on Ollama').waitFor()

  await page.getByRole('checkbox', { name: 'Fall back to the Plovin Platform' }).click()
  await summary.getByText('Falls back to Plovin Platform').waitFor()

  // Obsidian is the user's own application, and has stayed open.
  app.close()
  expect(await application.quit()).toBe(0)
})
