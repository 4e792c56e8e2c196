// Remote support between two people of a team: one has the trouble, the other looks for its cause with an AI assistant.

import { expect, test } from 'vitest'
import { assistantOf } from '../../services/gateway/for-tests'
import { addAccountFor, PASSWORD } from './application'
import { openBegunProject } from './begun-project'
import { picture } from './picture'
import { signInElsewhere } from './sign-in-elsewhere'

const RUI = 'rui@halden.example'

test('a colleague looks for the cause, sees only what he is let, and is out when she ends it', async () => {
  const { application, world, project } = await openBegunProject({
    approved: { premise: ['SPEC.md', '# Guest Book\n\nGuests leave a greeting.\n'] },
    next: ['features', 'phase_breakdown'],
    files: { 'README.md': '# Guest Book\n', '.env': 'DATABASE_PASSWORD=harbour-light\n' },
    team: true,
  })
  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })

  await addAccountFor(RUI, world)
  await page.evaluate(email => window.plovin!.workspace.invite(email, 'admin'), RUI)
  const askAsRui = await signInElsewhere(world.services, RUI)
  await askAsRui('GET', '/me')

  const rui = await assistantOf(world.services.addresses, { email: RUI, password: PASSWORD })
  const callTool = async (name: string, args: Record<string, unknown> = {}) => {
    // The text parts of an answer become one string, so that the checks below can look at its
    // beginning, where a refusal carries its code, such as permission_off.
    const { content } = await rui.callTool({ name, arguments: args })
    return (content as { text: string }[]).map(({ text }) => text).join('\n')
  }
  /** Calls a tool of the application that needs help. */
  const callInApplication = (tool: string, args: object = {}) =>
    callTool('support_call', { tool, arguments: args })
  // The project is fixed here, so the three reads below differ in nothing but the path and what
  // has been allowed by then.
  const readFile = (path: string) => callInApplication('code_read_file', { projectId: project.id, path })

  // The agent's work brings the repository to Ines's computer.
  await button('Generate features').first().click()
  // The button can be pressed once the agent's result is ready for approval. Waiting for that
  // keeps the later file reads from running before the repository is there.
  await button('Approve PRODUCT.md').and(page.locator(':enabled')).waitFor()

  await page.getByRole('link', { name: 'Settings' }).click()
  await page.getByRole('link', { name: 'Support', exact: true }).click()
  await page.getByRole('switch', { name: 'Remote support' }).click()
  // The code is known from her screen alone and has to be read before the assistant can connect
  // with it.
  const code = await page.getByText(/^PLV-/).innerText()
  await page.getByText('Waiting for Plovin support to connect', { exact: true }).waitFor()
  await picture(page, 'support-waiting')

  expect(await callTool('support_connect', { code })).toContain('logs_tail')
  await page.getByText('Connected now').waitFor()
  await page.getByText(`Rui (${RUI}) can see this app, read-only.`).waitFor()
  expect(await callInApplication('logs_tail', { limit: 5 })).toContain('"returned":5')
  // Being connected opens the log but not the files. The same call succeeds further down, after
  // the permission has been given.
  expect(await readFile('README.md')).toMatch(/^permission_off/)

  await button('Allow project files…').click()
  await page.getByRole('checkbox', { name: 'Guest Book' }).check()
  // The wait begins before the click, because a window that opens quickly would otherwise be
  // missed and the test would hang.
  const opening = page.context().waitForEvent('page')
  await button('Allow files').click()

  const question = await opening
  await question.getByText('Let Plovin support read this project’s files?').waitFor()
  // Ticking the project is not enough: the permission takes effect after this second answer, given
  // in a window of its own.
  await question.getByRole('button', { name: 'Allow' }).click()
  await page.getByText('Plovin support can read these projects’ files').waitFor()
  expect(await readFile('README.md')).toContain('# Guest Book')
  // The project is allowed by now, and its .env is refused all the same, under a different code
  // than a missing permission.
  expect(await readFile('.env')).toMatch(/^blocked_path/)

  const activity = page.getByRole('list', { name: 'Remote support activity' }).getByRole('listitem')
  // Four calls went to her application: the log, the README refused, the README read, and the
  // .env. Connecting is not among the entries. Waiting for the count first lets the list be
  // compared in one go.
  await expect.poll(() => activity.count()).toBe(4)
  await picture(page, 'support-attached')
  // The newest call stands first, so this order is the reverse of the calls above. Refused calls
  // are listed too, with their reason.
  expect(await activity.allInnerTexts()).toEqual([
    expect.stringMatching(/code_read_file.*\.env.*Error · blocked_path/s),
    expect.stringMatching(/code_read_file.*README\.md.*OK/s),
    expect.stringMatching(/code_read_file.*Denied · permission_off/s),
    expect.stringMatching(/logs_tail.*OK/s),
  ])

  await button('End session').click()
  await page.getByText(/^You ended the session\./).waitFor()
  // The assistant itself is still open here, so the refusal comes from the ended session and not
  // from a closed connection.
  expect(await callInApplication('logs_tail')).toMatch(/(aren|isn)’t connected/)
  await rui.close()
  expect(await application.quit()).toBe(0)
})
