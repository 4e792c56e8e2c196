import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { resetBridge } from '../../for-tests/fake-bridge'
import { ok, refused } from '../../for-tests/project-screen'
import { readApiCache } from '../../ui/data'
import { apiCacheKey } from '../../ui/data/response-cache'
import { ATTACHMENTS, exampleTeam } from '../messages/for-tests'
import { attachmentMeta, filterMembers, mentionQuery, sortMembers, usePolled, useTeamOverview } from '.'
import { AIKO, JONAS, MEMBERS, memberOf, TIDEWATCH, YOU } from './for-tests'

test.each([
  ['hi @an', 'an'],
  ['@', ''],
  ['one\n@Jo', 'Jo'],
  ['mail@an', null],
  ['hi @an x', null],
  ['@@an', null],
])('the name after the "@" in %j: %j', (text, query) => {
  expect(mentionQuery(text, text.length)).toBe(query)
  expect(mentionQuery(`${text} and more`, text.length)).toBe(query)
})

test('under an attachment stand only the facts that there are', () => {
  expect(attachmentMeta(ATTACHMENTS.artifact)).toBe('Tidewatch · Stage 02 · v3 · The risks are new.')
  expect(attachmentMeta({ ...ATTACHMENTS.artifact, version: null, note: null })).toBe('Tidewatch · Stage 02')
  expect(attachmentMeta(ATTACHMENTS.stage)).toBe('Tidewatch')
  expect(attachmentMeta(ATTACHMENTS.file)).toBe('12 KB')
})

describe('members', () => {
  const names = (members: typeof MEMBERS) => members.map(({ displayName }) => displayName.split(' ')[0])

  test('those never seen come last, among themselves by name', () => {
    const zoe = memberOf('Zoe Adams')
    expect(names(sortMembers([zoe, ...MEMBERS], 'activity'))).toEqual([
      ...['Ines', 'Jonas', 'Aiko', 'Samuel', 'Maximiliane', 'Lena', 'Tomas', 'Zoe'],
    ])
    expect(names(sortMembers(MEMBERS, 'name')).slice(0, 2)).toEqual(['Aiko', 'Ines'])
  })

  test('are found by what their row shows, within a project when one is chosen', () => {
    expect(filterMembers(MEMBERS, '  ')).toEqual(MEMBERS)
    expect(filterMembers(MEMBERS, 'OWNER')).toEqual([YOU])
    expect(filterMembers(MEMBERS, 'failed run')).toEqual([JONAS])
    expect(filterMembers(MEMBERS, '', TIDEWATCH.id)).toEqual([YOU, AIKO])
    expect(filterMembers(MEMBERS, 'jonas', TIDEWATCH.id)).toEqual([])
  })
})

describe('what is polled', () => {
  const see = (state: 'visible' | 'hidden') => {
    vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(state)
    document.dispatchEvent(new Event('visibilitychange'))
  }
  const passed = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

  beforeEach(() => localStorage.clear())
  afterEach(() => vi.restoreAllMocks())

  test('is asked for in every period while the window can be seen', async () => {
    see('hidden')
    const request = vi.fn(async () => ok(request.mock.calls.length))
    const { result, act } = await renderHook(() => usePolled('count', request, 50))
    await vi.waitFor(() => expect(result.current).toMatchObject({ data: 1, loading: false }))
    await passed(150)
    expect(request).toHaveBeenCalledOnce()
    await act(() => see('visible'))
    await vi.waitFor(() => expect(result.current.data).toBeGreaterThan(3))
    await act(() => see('hidden'))
    const asked = request.mock.calls.length
    await passed(150)
    expect(request).toHaveBeenCalledTimes(asked)
  })

  test('stays as it was when there is no answer, and is there again at the next start', async () => {
    let answer: () => ReturnType<typeof ok<string>> | ReturnType<typeof refused> = () => ok('first')
    const hook = () => renderHook(() => usePolled('word', async () => answer(), 60_000, ['a']))
    const { result, act, unmount } = await hook()
    await vi.waitFor(() => expect(result.current.data).toBe('first'))
    const { updatedAt } = result.current
    expect(updatedAt).toBeGreaterThan(0)

    answer = () => refused('It is away.', 'network_error')
    await act(() => result.current.reload())
    await vi.waitFor(() => expect(result.current.error?.code).toBe('network_error'))
    expect(result.current).toMatchObject({ data: 'first', loading: false, updatedAt })

    await act(() => result.current.set('mine'))
    expect(result.current.data).toBe('mine')
    expect(readApiCache(apiCacheKey('word', ['a']))).toBe('first')
    await unmount()
    answer = () => {
      throw new Error('gone')
    }
    const again = await hook()
    expect(again.result.current).toMatchObject({ data: 'first', loading: false, updatedAt: null })
    await vi.waitFor(() => expect(again.result.current.error?.message).toBe('Couldn’t load the data.'))
  })

  test('belongs to what is asked: another question begins anew', async () => {
    let answerFirst = () => {}
    const first = new Promise<void>(resolve => (answerFirst = resolve))
    const { result, rerender } = await renderHook(
      id =>
        usePolled(
          'name',
          async () => {
            if (id === 'one') await first
            return ok(id)
          },
          60_000,
          [id],
        ),
      { initialProps: 'one' },
    )
    await rerender('two')
    await vi.waitFor(() => expect(result.current.data).toBe('two'))
    answerFirst()
    await passed(20)
    expect(result.current.data).toBe('two')
  })

  test('the overview of the team', async () => {
    resetBridge(exampleTeam().answers)
    const { result } = await renderHook(useTeamOverview)
    await vi.waitFor(() => expect(result.current.data?.members).toHaveLength(7))
    expect(result.current.data?.summary).toEqual({
      members: 7,
      activeNow: 3,
      projectsInMotion: 2,
      waitingOnHuman: 1,
    })
  })
})
