/*
 * Runs the rail of the deployment stage in a real browser, with a fake bridge in the place of the
 * main process. A test sets the answer of a channel with `answer`, acts as the user would, and
 * reads the requests back with `callsOf`; `push` delivers a new view unasked. Answers have to be
 * set before the action that asks for them, and a later one for the same channel replaces the
 * earlier. The views come from shared fixtures, so a test that needs another state works on a
 * copy.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../ui/kit/tokens.css'
import type { DeployChatMessage, Stage08View } from '../../../../main/stages/test-deploy/records'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf, push } from '../../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../../projects/pipeline/for-tests'
import { App } from '../../../ui/app/app'
import { isShown } from '../../common'
import { diagnosed, failed, heard, investigating, running, talked, talking } from '../for-tests'
import { useStage08 } from '../use-stage08'

const PROJECT = 'prj_tidewatch'

// The rail alone, as wide as it is beside the steps.
vi.mock('../../stage-screen', async () => {
  // Imported inside the factory because Vitest moves `vi.mock` above the imports of the file. What
  // `StageScreen` itself uses is read when it renders, and by then the imports and `PROJECT` are
  // ready.
  const { Rail } = await import('../rail/rail')
  return {
    StageScreen() {
      const handle = useStage08(PROJECT)
      return (
        <div style={{ display: 'grid', width: 408, height: 560 }}>
          {isShown(handle) && <Rail handle={handle} onSetup={() => {}} />}
        </div>
      )
    },
  }
})

/**
 * The state is answered before rendering, as the screen asks for it at once. Waiting for the field
 * works for any view given here, since it is shown with the conversation open or hidden.
 */
const open = async (state: Stage08View) => {
  answer({ 'stage08:state': () => ok(state) })
  await render(<App />)
  await expect.element(field).toBeVisible()
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = page.getByRole('textbox', { name: 'Message to the agent' })
const conversation = page.getByRole('log', { name: 'Conversation with the agent' })
const showConversation = () => page.getByRole('tab', { name: /^Agent/ }).click()
/** The view after the user has set all variables that the agent has asked for. */
function withAllVariablesSet(state: Stage08View): Stage08View {
  // A copy, because `talked` is shared by several tests and would otherwise stay changed for those
  // that follow.
  const next = structuredClone(state)
  for (const { variables = [] } of next.agent.messages) {
    for (const variable of variables) variable.set = true
  }
  return next
}

beforeEach(() => {
  sessionStorage.clear()
  return openProjectScreen('/pipeline/stage/8', {
    'pipeline:get-project': () => ok(projectOf(stagesOf([]))),
  })
})

// Goes through one request from refusal to reply: the draft survives the refusal, is emptied on
// success, and the field gets the focus back when the agent is done.
test('a request is sent from beside the environment, and leads to the conversation', async () => {
  await open(diagnosed)
  await expect.element(conversation).not.toBeInTheDocument()
  answer({ 'stage08:agent-send': () => refused('Couldn’t save the variables: the key store is locked.') })
  await field.fill(' Use this key.')
  // Shift+Enter breaks the line and the plain Enter sends. The field keeps its leading space after
  // the refusal, while the request goes out trimmed.
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}API_KEY=swordfish{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('the key store is locked')
  await expect.element(field).toHaveValue(' Use this key.\nAPI_KEY=swordfish')
  // A draft may hold secrets, so it lives in the component's state and must not reach either
  // storage of the browser.
  expect(JSON.stringify([{ ...localStorage }, { ...sessionStorage }])).not.toContain('swordfish')

  answer({ 'stage08:agent-send': () => ok(talking) })
  await button('Send').click()
  await expect.element(conversation).toHaveTextContent('Give the HEALTHCHECK time to start')
  await expect.element(field).toHaveValue('')
  await expect.element(field).toBeDisabled()
  await expect.element(button('Deploy the changes')).not.toBeInTheDocument()
  // The refused and the accepted attempt, with the same text: the user did not have to type it
  // again.
  expect(callsOf('stage08:agent-send')).toEqual(Array(2).fill([PROJECT, 'Use this key.\nAPI_KEY=swordfish']))

  const stopping = structuredClone(talking)
  // Has to match the text that `AtWork` compares with, to the character, or “Stop” would stay
  // enabled.
  stopping.agent.working!.activity = 'Stopping…'
  answer({ 'stage08:agent-stop': () => ok(stopping) })
  await button('Stop').click()
  await expect.element(button('Stop')).toBeDisabled()

  push('stage08:event', talked)
  // “Stop” disappears with the agent's work, which leaves the focus on the page's body. That is
  // the condition under which `Composer` takes it back.
  await expect.element(field).toHaveFocus()
})

test.each([
  ['runs', running, 'Wait for the deployment to finish…'],
  ['is being looked into', investigating, 'The agent is investigating the failure…'],
])('while a deployment %s, a request can be written and not sent', async (_, state, reason) => {
  await open(state)
  await expect.element(field).toHaveAttribute('placeholder', reason)
  await field.fill('Why?')
  // Enter goes past the disabled button, so this checks the guard within `send` as well. No line
  // break is added either, as the key's default is prevented before that guard.
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Send')).toBeDisabled()
  await expect.element(field).toHaveValue('Why?')
  expect(callsOf('stage08:agent-send')).toEqual([])
})

test.each([
  ['docker', 'Use port 3000 for the container'],
  ['vercel', 'Why did the build on Vercel fail?'],
] as const)(
  'an example for %s takes the place of what is typed, to be sent or changed',
  async (route, example) => {
    // The same failed view serves both routes; the examples depend on `route` alone.
    await open({ ...failed, route })
    await field.fill('Hm')
    await showConversation()
    await button(example).click()
    await expect.element(field).toHaveValue(example)
    await expect.element(field).toHaveFocus()
    expect(callsOf('stage08:agent-send')).toEqual([])
  },
)

test('a reply tells what it has changed, and asks for what only the user can set', async () => {
  await open(talked)
  await showConversation()
  await expect.element(conversation).toHaveTextContent(/claude-sonnet-5 changed · \d+ min ago · \$0\.12/)
  await expect.element(conversation).toHaveTextContent('Container port3000 → 8080')
  await expect.element(conversation).toHaveTextContent('1 file · +1 −1 · pushed to main')
  await expect.element(conversation).toHaveTextContent('docker volume ls')
  await expectAccessible()

  const key = page.getByLabelText('TIDES_API_KEY', { exact: true })
  await expect.element(button('Save to setup')).toBeDisabled()
  // The spaces around the value are meant to stay: a secret is sent as typed, unlike a request to
  // the agent.
  await key.fill(' s3cret ')
  // The value is still there after a look at the environment.
  await page.getByRole('tab', { name: 'Test environment' }).click()
  await showConversation()
  // The refusal comes first, to show that the typed value outlasts it: the second press saves
  // without any typing in between.
  answer({ 'stage08:agent-set-variables': () => refused('Wait for the deployment to finish.', 'busy') })
  await button('Save to setup').click()
  await expect.element(page.getByText('Wait for the deployment to finish.')).toBeVisible()
  answer({ 'stage08:agent-set-variables': () => ok(withAllVariablesSet(talked)) })
  await button('Save to setup').click()
  await expect.element(key).not.toBeInTheDocument()
  await expect.element(button('Save to setup')).not.toBeInTheDocument()

  // A variable with a value has no field until this is pressed. After saving, the field goes
  // again, and “Save to setup” with it.
  await button('SMTP_URL: set · change').click()
  await page.getByLabelText('SMTP_URL', { exact: true }).fill('smtp://new')
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Save to setup')).not.toBeInTheDocument()
  // The first call is the refused one and is left out. The other two carry just the variables that
  // had a field at that moment.
  expect(callsOf('stage08:agent-set-variables').slice(1)).toEqual([
    [PROJECT, { TIDES_API_KEY: ' s3cret ' }],
    [PROJECT, { SMTP_URL: 'smtp://new' }],
  ])

  answer({ 'stage08:agent-deploy': () => ok(running) })
  await button('Deploy the changes').click()
  await expect.element(button('Deploy the changes')).not.toBeInTheDocument()
})

test('an address that the agent suggests is taken over only by a press', async () => {
  await open(heard)
  await showConversation()
  await expect.element(conversation).toHaveTextContent(/^Plovin · fix automatically · \d+ min ago/)
  await expect.element(conversation).toHaveTextContent(/Claude Code needs you · \d+ min ago ?The server/)
  // The answer holds the suggested address in its config, from which the button can tell that the
  // suggestion has been applied.
  const config = { ...heard.config!, forwardHost: 'db.halden.example' }
  answer({ 'stage08:save-setup': () => ok({ ...heard, config }) })
  await button('Apply to setup').click()
  await expect.element(button('Applied to setup')).toBeDisabled()
  // One press sends one request, with the suggested field and not the whole config.
  expect(callsOf('stage08:save-setup')).toEqual([[PROJECT, { forwardHost: 'db.halden.example' }]])
})

test('the newest words are in sight, unless the reader has gone back', async () => {
  const longView = structuredClone(talked)
  const messageOf = (id: string): DeployChatMessage => ({ id, from: 'user', at: '', text: `Line ${id}` })
  // Thirty lines, 0 to 29, are more than the rail's 560 pixels can show, so the log has to scroll.
  longView.agent.messages.push(...Array.from({ length: 30 }, (_, index) => messageOf(String(index))))
  await open(longView)
  await showConversation()
  await expect.element(page.getByText('Line 29', { exact: true })).toBeInViewport()
  const log = conversation.element()
  // Browsers send the scroll event some time after `scrollTop` is set. Without waiting for it, the
  // new message could arrive before the log knows that the reader has gone back.
  await new Promise(done => {
    log.addEventListener('scroll', done, { once: true })
    log.scrollTop = 0
  })
  longView.agent.messages.push(messageOf('30'))
  push('stage08:event', structuredClone(longView))
  // In the document, but not in sight: the line is added below while the reader stays at the top.
  await expect.element(page.getByText('Line 30', { exact: true })).toBeInTheDocument()
  expect(log.scrollTop).toBe(0)
})
