/*
 * Tests the artifacts screen in a real browser, with a fake bridge in place of the main process. A
 * test gives its answers by channel, renders the app, acts as the user would, and checks both what
 * is seen and what was asked of the bridge. `answer` changes the answers halfway through, `push`
 * sends an event from the main process, and a `focus` event on the window makes the app read its
 * data again. Answers have to be in place before the step that asks for them. `callsOf` returns
 * the arguments of the calls made so far on a channel.
 */
import { createRoot } from 'react-dom/client'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { sendTo } from '../comments/change-requests'
import '../../ui/kit/tokens.css'
import type { Artifact, Stage } from '../../../main/session/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { me } from '../../for-tests/people'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { ago, artifactOf, commentOf, runOf, view01 } from '../../stage-screens/for-tests'
import { ownLogo } from '../../stage-screens/identity/for-tests'
import { review } from '../../stage-screens/implementation/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { ARTIFACTS, BUILDING, openArtifacts, versionsUpTo } from './for-tests'

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * Without `exact` a string also matches part of a name: "Download" would find "Download diff v3 →
 * v4", too.
 */
const item = (name: string | RegExp) => page.getByRole('menuitem', { name, exact: true })
const drawer = (name: string) => page.getByRole('region', { name, exact: true })
/**
 * A locator looks the element up each time it is used, so this one can be made before any dialog
 * exists and serves for each that opens later.
 */
const dialog = page.getByRole('dialog')
const row = (name: string) => page.getByRole('row').filter({ hasText: name })
/**
 * Reads the value beside a term in the drawer’s details, as they are at this moment. It doesn’t
 * wait, and returns undefined when the term isn’t there, so a value that is still to change has to
 * be polled.
 */
const detail = (name: string) => {
  const key = [...document.querySelectorAll('dt')].find(({ textContent }) => textContent === name)
  return key?.nextElementSibling?.textContent
}

/**
 * The answers are set before the app is rendered, since it starts asking as soon as it mounts.
 */
async function open(answers: Parameters<typeof answer>[0] = {}) {
  await openArtifacts(answers)
  await render(<App />)
}

/**
 * `more` is spread last, so a test can replace even the id, as the one on the brainstorm does. The
 * others rely on "art_SPEC.md" in the calls they expect.
 */
const inReview = (more: Partial<Artifact> = {}) => artifactOf('SPEC.md', 2, { id: 'art_SPEC.md', ...more })
/** A project whose first stage is in this state, with one file. */
const first = (stage: Partial<Stage>, artifact: Artifact) => ({
  'pipeline:get-project': () => ok(projectOf(stagesOf([], { 1: stage }))),
  'pipeline:get-artifacts': () => ok([artifact]),
})

describe('the table', () => {
  test('shows the artifacts in sight before it draws the many others', async () => {
    // Ten times the 30 rows that the table draws first, so that a partial drawing can’t be taken
    // for the full one.
    const many = Array.from({ length: 300 }, (_, at) => artifactOf(`notes-${at}.md`, 1, { id: `art_${at}` }))
    await openArtifacts({ 'pipeline:get-artifacts': () => ok(many) })
    // Collects how many rows there were after each batch of changes to the page. A set keeps the
    // order in which its values were added, so the first count above zero is that of the first
    // drawing with rows.
    const drawn = new Set<number>()
    const rows = () => document.querySelectorAll('[data-artifact]').length
    const watch = new MutationObserver(() => drawn.add(rows()))
    watch.observe(document.body, { childList: true, subtree: true })
    // The tests' own way to render leaves nothing for later.
    vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false)
    const root = createRoot(document.body.appendChild(document.createElement('div')))
    // This root is made by hand, so it has to be removed by hand, also when the test fails.
    // Otherwise the app and the changed global would reach into the next tests.
    onTestFinished(() => {
      root.unmount()
      watch.disconnect()
      vi.unstubAllGlobals()
    })
    root.render(<App />)
    // A lower bound, not an exact number, since pull requests can have rows beside the 300 files.
    await expect.poll(rows).toBeGreaterThanOrEqual(many.length)
    // The limit leaves room above the 30 first rows, yet is far below 300. Drawing everything at
    // once would fail here.
    expect([...drawn].find(count => count > 0)).toBeLessThan(60)
  })

  test('opens what waits for a review, and each row leads on', async () => {
    await open()
    // Nothing has been clicked yet: the pull request that waits for the user opens its drawer by
    // itself.
    const pull = drawer('PR #18 · Phase 2')
    await expect.element(pull.getByText('Waiting on your review')).toBeVisible()
    await expect
      .element(pull.getByText(/^Phase 3 can’t start until this pull request is approved\./))
      .toBeVisible()
    await expectAccessible()

    // A right click opens the menu without selecting the row, so the drawer of the pull request
    // stays open and is used again at the end of this test.
    await row('SPEC.md').click({ button: 'right' })
    expect(
      page
        .getByRole('menuitem')
        .elements()
        .map(({ textContent }) => textContent),
    ).toEqual(['Open stage 01', 'Download', 'Download diff v3 → v4', 'Upload new version…'])
    answer({ 'pipeline:download-artifact-diff': () => ok('~/Downloads/SPEC-v3-v4.diff') })
    await item('Download diff v3 → v4').click()
    await expect
      .element(page.getByText('Saved the changes v3 → v4 to ~/Downloads/SPEC-v3-v4.diff'))
      .toBeVisible()
    expect(callsOf('pipeline:download-artifact-diff')).toEqual([['art_SPEC.md', 3, 4]])

    // More than one row is called logo.svg. The second is superseded, and `fileActions` gives such
    // a file no entry for uploading.
    await button('Actions for logo.svg').nth(1).click()
    await expect.element(item('Upload new version…')).not.toBeInTheDocument()
    await userEvent.keyboard('{Escape}')
    await page.getByRole('radio', { name: /Needs review/ }).click()
    await expect.element(row('SPEC.md')).not.toBeInTheDocument()
    await pull.getByRole('button', { name: 'Open review' }).click()
    await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/6')
  })

  test('is worked with by keyboard: a row opens its details, and gets the focus back', async () => {
    await open()
    await expect.element(drawer('PR #18 · Phase 2')).toBeVisible()
    // Focused from code, since a click would already open the row and leave nothing for Enter to
    // prove.
    row('PRODUCT.md').getByRole('button').first().element().focus()
    await userEvent.keyboard('{Enter}')
    await expect.element(drawer('PRODUCT.md')).toHaveFocus()
    await drawer('PRODUCT.md').getByRole('button', { name: 'Close' }).click()
    await expect.element(row('PRODUCT.md').getByRole('button').first()).toHaveFocus()
    // A new state of stage 06 arrives after the user has closed a drawer. The pull request still
    // waits for a review, but must not open its drawer again by itself.
    push('pipeline:stage06-event', { ...review, costUsd: 9 })
    await expect.element(drawer('PR #18 · Phase 2')).not.toBeInTheDocument()
  })

  test('says what is missing', async () => {
    await open({ 'pipeline:get-artifacts': () => refused('The Pipeline API didn’t answer.') })
    await expect.element(page.getByText('Couldn’t load the artifacts of Tidewatch')).toBeVisible()
    // Stage 06 refuses as well, so there is no pull request to fill the table in place of the
    // files.
    answer({ 'pipeline:get-artifacts': () => ok([]), 'pipeline:stage06-state': () => refused('Gone.') })
    await button('Try again').click()
    await expect.element(page.getByText('No artifacts yet')).toBeVisible()
    await expect.element(button('Download all')).toHaveAttribute('title', 'There are no artifacts yet.')
    await expect
      .element(button('Upload artifact'))
      .toHaveAttribute('title', 'There are no artifacts to replace yet.')
  })

  test('lets reviewers read, and nobody load anything while offline', async () => {
    const rights = { canApproveDocuments: false, canApproveCode: false, canDeploy: false }
    // Takes the permissions out so that only the three rights are replaced, and the rest of the
    // person stays as the helper made it.
    const { permissions, ...rest } = me()
    await open({
      'workspace:resolve': () =>
        ok({ status: 'ready', me: { ...rest, permissions: { ...permissions!, ...rights } } }),
    })
    // The same pull request said "Waiting on your review" to a user who can approve it.
    await expect.element(page.getByText('Waiting for a builder’s approval')).toBeVisible()
    await expect
      .element(button('Upload artifact'))
      .toHaveAttribute('title', 'Your role can’t change artifacts.')
    // The title has to follow the connection in both directions, without a reload of the screen.
    push('connectivity:changed', { online: false, since: 0, nextCheckAt: null, checking: false })
    await expect.element(button('Download all')).toHaveAttribute('title', 'Needs an internet connection')
    push('connectivity:changed', { online: true, since: 0, nextCheckAt: null, checking: false })
    await expect.element(button('Download all')).toBeEnabled()
  })
})

describe('a file', () => {
  test('shows its newest versions and what changed in each', async () => {
    const spec = ARTIFACTS.map(each => (each.fileName === 'SPEC.md' ? { ...each, currentVersion: 9 } : each))
    // The list starts with the newest version. That one loses its note and its run, which is what
    // a version uploaded by hand looks like.
    const [newest, ...earlier] = versionsUpTo(9)
    await open({
      'pipeline:get-artifacts': () => ok(spec),
      'pipeline:get-artifact-versions': () =>
        ok([{ ...newest!, note: null, producedByRunId: null }, ...earlier]),
      'pipeline:get-artifact-diff': () =>
        ok({ patch: '--- SPEC.md\n+++ SPEC.md\n@@ -1,3 +1,2 @@\n # Title\n---- \n-old\n+new\n+newer\n' }),
    })
    await row('SPEC.md').getByRole('button').first().click()
    const versions = drawer('SPEC.md').getByRole('list', { name: 'Versions' })
    await expect.element(versions.getByText('v9 · uploaded by hand')).toBeVisible()
    // Nine versions make seven items: the six newest, and one line for the three that are left.
    expect(versions.getByRole('listitem').elements()).toHaveLength(7)
    await expect.element(versions.getByText('+3 earlier')).toBeVisible()
    expect(['Produced by', 'Run', 'Branch'].map(detail)).toEqual([
      'Uploaded by hand',
      'Uploaded by hand',
      'main',
    ])

    await button('Changes in v8').click()
    await expect.element(dialog.getByRole('heading')).toHaveTextContent('SPEC.md · v7 → v8')
    await expect.element(dialog.getByText('+2 −1 lines')).toBeVisible()
    await expect.element(dialog.getByRole('button', { name: 'Close' }).last()).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    // The headers name the file but no hunk follows: the versions were compared and are equal.
    // There is nothing to save then, so the download is disabled.
    answer({ 'pipeline:get-artifact-diff': () => ok({ patch: '--- SPEC.md\n+++ SPEC.md\n' }) })
    await button('Changes v8 → v9').click()
    await expect.element(dialog.getByText('No changes between these versions.')).toBeVisible()
    await expect.element(dialog.getByRole('button', { name: 'Download diff' })).toBeDisabled()
  })

  test('that is a picture isn’t said to be unchanged', async () => {
    // An entirely empty patch, without even the file headers, means that no comparison was
    // possible. It must not be told as "No changes".
    await open({ 'pipeline:get-artifact-diff': () => ok({ patch: '' }) })
    await row('design.pen').getByRole('button').first().click()
    await button('Changes v2 → v3').click()
    await expect.element(dialog.getByText('These versions can’t be compared line by line.')).toBeVisible()
  })

  test('shows the changes of a huge file a part at a time', async () => {
    const patch = `@@ -0,0 +1,5000 @@\n${Array.from({ length: 5000 }, (_, at) => `+line ${at}`).join('\n')}`
    await open({ 'pipeline:get-artifact-diff': () => ok({ patch }) })
    await row('SPEC.md').getByRole('button').first().click()
    await button('Changes v3 → v4').click()
    await expect.element(dialog.getByText('+5,000 −0 lines')).toBeVisible()
    await expect.element(dialog.getByText('+line 2000', { exact: true })).not.toBeInTheDocument()
    await dialog.getByRole('button', { name: /^Show more/ }).click()
    await expect.element(dialog.getByText('+line 2000', { exact: true })).toBeInTheDocument()
    await expect
      .element(dialog.getByRole('button', { name: /^Show more/ }))
      .toHaveTextContent(/1,001 lines left/)
  })

  test('is replaced by a copy of the same type, also when a colleague was faster', async () => {
    // The page gets a token for the picked file, and it is the token that the upload sends later.
    // The first pick has the wrong extension on purpose, to see it turned down before anything is
    // uploaded.
    const picked = (name: string) => ok({ token: `token-${name}`, name, sizeBytes: 5120 })
    await open({ 'pipeline:pick-artifact-file': () => picked('notes.txt') })
    await row('SPEC.md').getByRole('button').first().click()
    await button('Upload artifact').click()
    await expect.element(dialog.getByLabelText('Artifact')).toHaveValue('art_SPEC.md')
    await dialog.getByRole('button', { name: 'Choose file…' }).click()
    await expect.element(dialog.getByText('Pick a .md file: SPEC.md keeps its name and type.')).toBeVisible()
    await expect.element(dialog.getByRole('button', { name: 'Upload v5' })).toBeDisabled()
    await expectAccessible()

    // Plays the stored version. A colleague has already saved v5, while the dialog was opened on
    // v4.
    let current = 5
    answer({
      'pipeline:pick-artifact-file': () => picked('mine.md'),
      'pipeline:upload-artifact-version': (_, { replaces }) => {
        // Accepts an upload only if it replaces the version that is current now. The first try
        // says 4 while 5 is stored and gets the conflict; the second says 5, and `++current`
        // returns v6.
        if (replaces === current) return ok({ ...ARTIFACTS[1]!, currentVersion: ++current })
        const message = 'Somebody saved v5 of SPEC.md meanwhile.'
        return { ok: false, error: { code: 'conflict', message, data: { currentVersion: current } } }
      },
    })
    await dialog.getByRole('button', { name: 'Choose another…' }).click()
    // The spaces around the text are there to be trimmed: the calls below expect "Fixed a price".
    await dialog.getByLabelText('What changed').fill(' Fixed a price ')
    // The list behind the dialog is read again when the user comes back from picking the file.
    answer({
      'pipeline:get-project': () => ok({ ...BUILDING, lastActivity: ago(0) }),
      'pipeline:get-artifacts': () => ok(ARTIFACTS.map(each => ({ ...each, currentVersion: current }))),
    })
    window.dispatchEvent(new Event('focus'))
    // Waits until the list behind the dialog knows v5. Only then does the next step prove
    // something: the upload must still say that it replaces v4, the version the user started from,
    // and not quietly take over the newer number.
    await expect.poll(() => detail('Version')).toMatch(/^v5/)
    await userEvent.keyboard('{Enter}')
    await expect
      .element(dialog.getByRole('alert'))
      .toHaveTextContent('Somebody saved v5 of SPEC.md meanwhile.')
    // After the conflict the button names v6, so the user decides knowingly to go on top of the
    // colleague’s version.
    await dialog.getByRole('button', { name: 'Upload v6' }).click()
    await expect.element(page.getByText('Uploaded SPEC.md v6. Stage 01 is back in review.')).toBeVisible()
    await expect.element(dialog).not.toBeInTheDocument()
    // The token and the note are the same in both calls: a conflict doesn’t make the user pick the
    // file or write the note again.
    const upload = { file: 'token-mine.md', note: 'Fixed a price' }
    expect(callsOf('pipeline:upload-artifact-version')).toEqual([
      ['art_SPEC.md', { ...upload, replaces: 4 }],
      ['art_SPEC.md', { ...upload, replaces: 5 }],
    ])
  })
})

describe('a comment', () => {
  const comment = commentOf('Name the harbours.', { version: 1 })
  const send = button('Send as change request')

  test('is written, settled, and found again', async () => {
    // The answers below read this variable each time they are asked, so what is created or
    // resolved shows up in the next `comments:list`.
    let comments = [comment]
    await open({
      ...first({ status: 'needs_review' }, inReview()),
      'comments:list': () => ok(comments),
      'comments:create': (_, { text }) => {
        comments = [...comments, commentOf(text, { version: 2 })]
        return ok(comments.at(-1)!)
      },
      'comments:resolve': (id, resolved) => {
        comments = comments.map(each => (each.id === id ? { ...each, resolved } : each))
        return ok(comment)
      },
    })
    const about = page.getByRole('region', { name: 'Comments on SPEC.md' })
    await expect.element(about.getByText('v1', { exact: true })).toBeVisible()
    await button('Add a comment').click()
    // Typed without a click into the field, so this also proves that the button has moved the
    // focus there. Control and Enter send the comment.
    await userEvent.keyboard('Which tides?{Control>}{Enter}{/Control}')
    await expect.element(about.getByRole('article').nth(1)).toHaveTextContent(/Which tides\?/)
    await about.getByRole('button', { name: 'Resolve' }).first().click()
    await expect.element(about.getByText('Name the harbours.')).not.toBeInTheDocument()
    await button('Show 1 resolved').click()
    await expect.element(about.getByText('Name the harbours.')).toBeVisible()
  })

  test('is not said to be missing while nobody knows, and a colleague’s appears by itself', async () => {
    await open({
      ...first({ status: 'needs_review' }, inReview()),
      'comments:list': () => refused('Couldn’t reach the Pipeline API.', 'network_error'),
    })
    // The failure has to be on screen before the next line looks for the empty text. Checked
    // earlier, its absence would prove nothing, as the list might still be loading.
    await expect.element(page.getByText('Couldn’t reach the Pipeline API.')).toBeVisible()
    await expect.element(page.getByText('No comments yet.')).not.toBeInTheDocument()
    answer({ 'comments:list': () => ok([comment]) })
    window.dispatchEvent(new Event('focus'))
    await expect.element(page.getByText('Name the harbours.')).toBeVisible()
  })

  test('can be answered to the end, also when a colleague resolves it meanwhile', async () => {
    let resolved = false
    await open({
      ...first({ status: 'needs_review' }, inReview()),
      'comments:list': () => ok([{ ...comment, resolved }]),
      'comments:create': (_, { text }) => ok(commentOf(text)),
    })
    await button('Reply').click()
    await userEvent.keyboard('All of')
    // The colleague resolves the comment while the reply is half written. The rest is typed after
    // the list has been read again, and the expected "All of them" shows that neither the draft
    // nor the focus was lost.
    resolved = true
    window.dispatchEvent(new Event('focus'))
    await expect.element(page.getByText('Resolved', { exact: true })).toBeVisible()
    await userEvent.keyboard(' them{Control>}{Enter}{/Control}')
    await expect
      .poll(() => callsOf('comments:create').at(-1))
      .toMatchObject(['art_SPEC.md', { text: 'All of them' }])
    // Once the reply is sent, the resolved comment folds away with the others. That every comment
    // is settled is not the same as having none, so the empty text must stay away.
    await expect.element(page.getByText('Name the harbours.')).not.toBeInTheDocument()
    await expect.element(button('Show 1 resolved')).toBeVisible()
    await expect.element(page.getByText('No comments yet.')).not.toBeInTheDocument()
  })

  test('goes to its stage as a request for a change, and a refusal is told', async () => {
    await open({
      ...first({ status: 'needs_review' }, inReview()),
      'comments:list': () => ok([comment]),
      'pipeline:stage01-request-changes': () => refused('Another computer works on it.'),
      'comments:mark-sent': () => ok({ ...comment, sentAsChangeRequest: true }),
    })
    await send.click()
    await expect.element(page.getByText('Another computer works on it.')).toBeVisible()
    // The comment is marked as sent only after the stage has accepted the request. A refusal
    // leaves it unmarked, and it can be sent again.
    expect(callsOf('comments:mark-sent')).toEqual([])
    answer({ 'pipeline:stage01-request-changes': () => ok(view01()) })
    await send.click()
    await vi.waitFor(() => expect(callsOf('comments:mark-sent')).toHaveLength(1))
    expect(callsOf('pipeline:stage01-request-changes').at(-1)).toEqual([
      'prj_tidewatch',
      'Review comment on SPEC.md v1 from Jonas Weber:\nName the harbours.',
    ])
    // Run 4 is the last one at the time of sending. A request for changes starts a new run, so the
    // one that answers the comment comes after 4, here "run_5".
    const link = { projectId: 'prj_tidewatch', stageNumber: 1, afterRun: 4 }
    expect(callsOf('comments:mark-sent')).toEqual([[comment.id, link]])

    // The comment's run begins later, and with it the stage works again.
    answer({
      ...first({ status: 'running' }, inReview()),
      'comments:list': () => ok([{ ...comment, sentAsChangeRequest: true, runId: 'run_5' }]),
    })
    push('comments:event', 'art_SPEC.md')
    await expect.element(page.getByText('Sent as change request · run started')).toBeVisible()
    await button('Upload artifact').click()
    await expect
      .element(dialog.getByText('Stage 01 is working right now. Upload once it stops.'))
      .toBeVisible()
  })

  test('on the brainstorm is answered in the run that writes it', async () => {
    const run = runOf(4)
    // Run 4 is still going on, and the stage is at work in it until `working` becomes null.
    const talking = view01({ phase: 'brainstorm_review', run, working: { since: '', activity: 'Reads…' } })
    await open({
      ...first({ status: 'running' }, inReview({ id: 'art_b', fileName: 'brainstorm.md' })),
      'comments:list': () => ok([comment]),
      'pipeline:stage01-state': () => ok(talking),
      'pipeline:stage01-reply': () => ok(talking),
      'comments:mark-sent': () => ok(comment),
    })
    await expect.element(send).toHaveAttribute('title', 'Stage 01 is working right now.')
    // The project still calls the stage "running". It is the end of `working` that frees the
    // button, since a brainstorm under review takes a reply within its run.
    push('pipeline:stage01-event', { ...talking, working: null })
    await send.click()
    await vi.waitFor(() => expect(callsOf('comments:mark-sent')).toHaveLength(1))
    // The reply is answered in run 4 itself, not in a later one. The link therefore has to say 4 −
    // 1 = 3, or that run would be passed over.
    expect(callsOf('comments:mark-sent')[0]![1]).toMatchObject({ afterRun: 3 })
    expect(callsOf('pipeline:stage01-reply')).toHaveLength(1)
  })

  // Each case holds the reason the user reads, then what differs in the stage, then what differs
  // in the file. The first two differ only in `waitsFor`: a stage that waits for answers is
  // running as well, and needs the more exact reason.
  test.each<[string, Partial<Stage>, Partial<Artifact>]>([
    ['Stage 01 is working right now.', { status: 'running' }, {}],
    ['Stage 01 waits for your answers.', { status: 'running', waitsFor: 'Your answers' }, {}],
    [
      'SPEC.md is approved: upload a corrected version to change it.',
      { status: 'needs_review' },
      { approval: 'approved' },
    ],
    ['Change requests go to a stage in review; stage 01 isn’t.', { status: 'failed' }, {}],
    ['Open stage 01 to ask for changes to SPEC.md.', { status: 'needs_review', kind: 'testing' }, {}],
  ])('can’t be sent: %s', async (reason, stage, artifact) => {
    await open({ ...first(stage, inReview(artifact)), 'comments:list': () => ok([comment]) })
    await expect.element(page.getByRole('radio', { name: /All/ })).toBeVisible()
    await expect.element(send).toHaveAttribute('title', reason)
    await expect.element(send).toBeDisabled()
  })

  test('on a logo leaves the user’s own one in its place', async () => {
    await openProjectScreen('/artifacts', {
      'pipeline:stage03-state': () => ok(ownLogo),
      'pipeline:stage03-generate': () => ok(ownLogo),
    })
    // Calls `sendTo` directly instead of clicking through a comment, as only the request that it
    // makes matters here.
    await sendTo('prj_tidewatch', { number: 3, kind: 'visual_identity' }, { fileName: 'logo.svg' }, 'Bluer.')
    // `{ keep: true }` takes the place of the picture, so the user’s own logo stays while the rest
    // is generated again with the feedback. The dark logo is treated the same way only if there is
    // one; a missing value is passed on as it is.
    expect(callsOf('pipeline:stage03-generate')).toEqual([
      [
        'prj_tidewatch',
        {
          brief: ownLogo.brief,
          kit: { ...ownLogo.kit, logo: { keep: true }, logoDark: ownLogo.kit!.logoDark && { keep: true } },
          feedback: 'Bluer.',
          scope: 'all',
        },
      ],
    ])
  })
})
