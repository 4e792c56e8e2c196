/*
 * Renders the template and pipeline file cards in a browser, and runs the two pipeline file hooks,
 * with a fake bridge in place of the main process. A test first sets what a channel answers, then
 * clicks, rerenders or pushes an event, and at last reads the recorded calls to see which
 * arguments went out. The cards need a signed-in member with a ready workspace, so they are
 * wrapped in Member; the hooks run without it. The bridge is reset before each test, so answers
 * and recorded calls don't carry over.
 */
import type { ReactNode } from 'react'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render, renderHook } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { PipelineFileState } from '../../../main/pipeline/pipeline-file/records'
import type { Project, TemplatePlan } from '../../../main/session/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push, resetBridge } from '../../for-tests/fake-bridge'
import { me, SIGNED_IN } from '../../for-tests/people'
import { AuthProvider, useWorkspace, WorkspaceProvider } from '../../ui/session'
import { TemplateUpdateCard } from '../changes'
import { PipelineFileCard, usePipelineFile, useRepositoryPipelineFile } from '.'

/**
 * The comma in <T,> is needed in a .tsx file, where a bare <T> would be parsed as the start of an
 * element.
 */
const ok = <T,>(data: T) => ({ ok: true, data }) as const
const fail = (code: string, message: string) => ({ ok: false, error: { code, message } }) as const
const button = (name: string) => page.getByRole('button', { name })

/**
 * Only part of a project, hence the cast. Its templateVersion of 3 agrees with fromVersion in the
 * plan below.
 */
const project = {
  id: 'prj_1',
  templateId: 'standard',
  templateName: 'Standard MVP',
  templateVersion: 3,
  stages: [{ number: 1, status: 'done', tools: [] }],
} as unknown as Project

/**
 * Five updated stages are one more than the card lists, which the "+1 more change" check relies
 * on. With restarts and blocked empty, nothing stands in the way of a resync unless a test
 * overrides them.
 */
const plan: TemplatePlan = {
  templateName: 'Standard MVP',
  fromVersion: 3,
  toVersion: 4,
  updatedAt: '2026-03-05T10:00:00Z',
  upToDate: false,
  previousTemplate: null,
  pipelineKind: { from: 'linear', to: 'linear' },
  stageCount: { from: 10, to: 10 },
  changes: [4, 5, 6, 7, 8].map(stageNumber => ({
    change: 'updated',
    name: `Stage ${stageNumber}`,
    stageNumber,
    previousNumber: stageNumber,
    effect: 'applies',
    details: [{ field: 'gate', from: 'approval', to: 'auto' }],
  })),
  restarts: [],
  blocked: [],
}

/**
 * The blob and the digest have different values, so a test can tell by which of them the file was
 * identified in a call.
 */
const file = (more: Partial<PipelineFileState> = {}): PipelineFileState => ({
  projectId: 'prj_1',
  path: '.vask/pipeline.yaml',
  unsupported: false,
  checkout: '~/tidewatch',
  base: 'main',
  fileUrl: null,
  status: 'file_changed',
  file: { blob: 'blob_1', digest: 'digest_1', issues: [], warnings: [] },
  plan,
  synced: null,
  canWrite: true,
  busy: null,
  error: null,
  checkedAt: null,
  ...more,
})

/**
 * WhenReady has to stand inside WorkspaceProvider, because it reads the workspace from there.
 */
const Member = ({ children }: { children: ReactNode }) => (
  <AuthProvider>
    <WorkspaceProvider>
      <WhenReady>{children}</WhenReady>
    </WorkspaceProvider>
  </AuthProvider>
)
/**
 * Gives false, which React renders as nothing, until the workspace is resolved. A card is
 * therefore not mounted before its member is known.
 */
const WhenReady = ({ children }: { children: ReactNode }) => useWorkspace().status === 'ready' && children

// These two answers bring the workspace to "ready". Without them WhenReady would keep the cards
// hidden and the queries would time out.
beforeEach(() =>
  resetBridge({
    'auth:bootstrap': () => SIGNED_IN,
    'workspace:resolve': () => ok({ status: 'ready', me: me() }),
  }),
)

describe('a newer template', () => {
  const show = (more: Partial<TemplatePlan>, changed = () => {}) =>
    render(<TemplateUpdateCard project={project} sync={{ ...plan, ...more }} onChanged={changed} />, {
      wrapper: Member,
    })

  test('is followed at once when nothing starts over', async () => {
    answer({ 'pipeline:apply-template-sync': () => ok(project) })
    const changed = vi.fn()
    await show({}, changed)
    await expect.element(page.getByText('+1 more change')).toBeVisible()
    await button('Resync pipeline').click()
    await vi.waitFor(() => expect(changed).toHaveBeenCalledOnce())
    // The version sent is the plan's toVersion, 4, and not the project's own 3. The main process
    // can thus tell which version the user saw.
    expect(callsOf('pipeline:apply-template-sync')).toEqual([['prj_1', 4]])
  })

  test('is followed after a look at what starts over, and looked at again when it has changed', async () => {
    answer({ 'pipeline:apply-template-sync': () => fail('template_changed', 'There is a newer version.') })
    const changed = vi.fn()
    await show({ restarts: [4, 7] }, changed)
    await button('Resync pipeline').click()
    // With restarts in the plan, the first click only opens the dialog. Nothing may be sent before
    // the user has confirmed what starts over.
    expect(callsOf('pipeline:apply-template-sync')).toEqual([])
    await expectAccessible()
    await button('Resync and restart 04, 07').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('There is a newer version.')
    // The host is told although the call failed: template_changed means that the plan on screen is
    // out of date.
    expect(changed).toHaveBeenCalledOnce()
    answer({ 'pipeline:apply-template-sync': () => ok(project) })
    // The dialog stays open after the failure, so the same button can be used again. Only the
    // successful answer closes it.
    await button('Resync and restart 04, 07').click()
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  })

  test('has to wait for what is running', async () => {
    await show({ blocked: [{ stageNumber: 4, reason: 'Stage 04 is running.' }] })
    await expect.element(button('Resync pipeline')).toBeDisabled()
    // The reason of the blocked stage becomes the button's title, so the user learns why it is
    // disabled.
    await expect.element(button('Resync pipeline')).toHaveAttribute('title', 'Stage 04 is running.')
  })
})

describe('the pipeline file', () => {
  const show = (state: PipelineFileState, changed = () => {}, refresh = () => {}) =>
    render(<PipelineFileCard project={project} state={state} onChanged={changed} refresh={refresh} />, {
      wrapper: Member,
    })

  test('is applied as it was reviewed', async () => {
    answer({ 'pipeline:apply-pipeline-file': () => fail('pipeline_file_changed', 'It has changed again.') })
    const changed = vi.fn()
    const refresh = vi.fn()
    await show(file({ status: 'conflict' }), changed, refresh)
    await button('Review changes').click()
    await expectAccessible()
    await button('Apply pipeline file').click()
    await expect.element(page.getByText('It has changed again.')).toBeVisible()
    // A file that changed in the meantime calls for a new comparison, so refresh runs, while
    // onChanged waits for an apply that succeeds.
    expect(refresh).toHaveBeenCalledOnce()
    answer({ 'pipeline:apply-pipeline-file': () => ok(project) })
    await button('Apply pipeline file').click()
    await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
    // Two attempts but one call: the failed one did not report a change.
    expect(changed).toHaveBeenCalledOnce()
    // The digest ties the apply to the content that was reviewed. It is still digest_1 on the
    // second attempt, because refresh is a mock here and the state never changes.
    expect(callsOf('pipeline:apply-pipeline-file').at(-1)).toEqual(['prj_1', 'digest_1'])
  })

  test('that can’t be read is overwritten, while it is the one that was seen', async () => {
    answer({ 'pipeline:keep-plovin-pipeline': () => fail('git_failed', 'The push was rejected.') })
    const issue = { field: 'spec.stages', issue: 'required', line: 2 }
    // A file that can't be read has no digest and no plan, so there is nothing to review or apply,
    // and the blob is all that identifies it.
    await show(
      file({
        status: 'invalid',
        plan: null,
        file: { blob: 'b', digest: null, issues: [issue], warnings: [] },
      }),
    )
    await expect
      .element(page.getByRole('list', { name: 'Problems in the file' }))
      .toHaveTextContent('(line 2)')
    await button('Overwrite with Plovin’s pipeline').click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('The push was rejected.')
    // The blob "b" goes along with the project's id, which names the version of the file that the
    // user agreed to overwrite.
    expect(callsOf('pipeline:keep-plovin-pipeline')).toEqual([['prj_1', 'b']])
  })

  test('says what happens to it when nothing is asked', async () => {
    // A file in sync asks for no decision, so what the card shows here comes from busy, and after
    // the rerender from error.
    const screen = await show(file({ status: 'in_sync', busy: 'Writing…' }))
    await expect.element(page.getByRole('status')).toHaveTextContent('Writing…')
    await screen.rerender(
      <PipelineFileCard
        project={project}
        state={file({ status: 'in_sync', error: 'No route to github.com.' })}
        onChanged={() => {}}
        refresh={() => {}}
      />,
    )
    await expect.element(button('Retry')).toBeVisible()
    // This state falls back to file_changed, the default of file(), and still has to show the link
    // to where the change waits.
    const waitsAt = 'https://github.com/acme/shop/pull/1'
    await screen.rerender(
      <PipelineFileCard
        project={project}
        state={file({ waitsAt })}
        onChanged={() => {}}
        refresh={() => {}}
      />,
    )
    await expect
      .element(page.getByRole('link', { name: 'the pull request' }))
      .toHaveAttribute('href', waitsAt)
  })

  test('is followed as it is compared, and compared again when the project’s pipeline changes', async () => {
    // Holds the resolver of the latest request. Each call to the channel replaces it, so the test
    // decides when a comparison ends and can look at the hook while it is loading.
    let compared = () => {}
    answer({
      'pipeline:pipeline-file-state': () =>
        new Promise(resolve => {
          compared = () => resolve(ok(file({ status: 'in_sync' })))
        }),
    })
    const hook = await renderHook((given?: Project) => usePipelineFile(given ?? project))
    expect(hook.result.current).toMatchObject({ state: null, loading: true })
    compared()
    await vi.waitFor(() => expect(hook.result.current).toMatchObject({ loading: false }))
    // The hook drops the event of another project by its projectId. The one for prj_1 replaces the
    // state without a new request, as the list of calls at the end shows.
    await hook.act(() => {
      push('pipeline:pipeline-file-event', file({ projectId: 'another' }))
      push('pipeline:pipeline-file-event', file({ status: 'conflict' }))
    })
    expect(hook.result.current.state?.status).toBe('conflict')
    // The name is not part of pipelineKey, so renaming the project compares nothing. The
    // templateVersion in the next rerender is, and starts a second comparison.
    await hook.rerender({ ...project, name: 'Renamed' })
    await hook.rerender({ ...project, templateVersion: 4 })
    compared()
    await vi.waitFor(() => expect(hook.result.current.state?.status).toBe('in_sync'))
    // Another id discards the old state at once, so one project never shows the file state of
    // another.
    await hook.rerender({ ...project, id: 'prj_2' })
    expect(hook.result.current).toMatchObject({ state: null, loading: true })
    // The second argument is true only when a state was already there: false for the first load,
    // true after the version changed, and false again for prj_2, whose data starts as null.
    expect(callsOf('pipeline:pipeline-file-state')).toEqual([
      ['prj_1', false],
      ['prj_1', true],
      ['prj_2', false],
    ])
  })

  test('of a repository is read when the choice has settled', async () => {
    answer({ 'pipeline:repository-pipeline-file': () => ok({ status: 'none' }) })
    const hook = await renderHook((name?: string) =>
      useRepositoryPipelineFile(name ?? 'halden/first', ' dev '),
    )
    // This comes before the delay for the first repository has passed, so that one must never be
    // read.
    await hook.rerender('halden/second')
    // Loading is already true while the choice settles, although no request has gone out yet.
    expect(hook.result.current).toEqual({ file: null, loading: true })
    await vi.waitFor(() => expect(hook.result.current).toEqual({ file: { status: 'none' }, loading: false }))
    // One call for two choices, with the spaces around " dev " trimmed off.
    expect(callsOf('pipeline:repository-pipeline-file')).toEqual([['halden/second', 'dev']])
  })
})
