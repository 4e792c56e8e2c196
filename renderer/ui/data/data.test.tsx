/*
 * Tries the data hooks, the cache of answers and the kept drafts against a bridge that the tests
 * hold in their hands: they settle deferred requests in the order they choose, and send the main
 * process's pushes themselves. Cached answers and drafts belong to a scope of user and workspace,
 * which is set before each test, and `localStorage` is emptied after each. What the main process
 * has kept is not emptied, and passes from one test to the next.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import bridge from '../../../main/core/bridge/page'
import { fail, ok, type Result } from '../../../main/core/result'
import {
  apiCacheKey,
  readApiCache,
  setApiCacheScope,
  trackCachedRefresh,
  useApi,
  useDraft,
  useRefreshing,
  writeApiCache,
} from '.'
import { restoreTexts } from './kept-texts'
import { createRemoteSupportStore, OFF_STATUS } from './remote-support'

/** What the main process would push; its connection is followed for the window's whole life. */
const pushes = new Map<string, (value: unknown) => void>()
/**
 * The drafts as the main process has written them down, by name. Null means that it has never
 * written any, which is not the same as an empty object: see the end of the test about lost
 * seconds.
 */
let kept: Record<string, string> | null = null
window.plovin = bridge(
  {
    // Hands out a copy, so that `kept` changes through `send` alone. The promise for any other
    // channel never settles, so no answer that a test hasn't planned can arrive.
    invoke: channel =>
      channel === 'app:kept-texts' ? Promise.resolve(kept && { ...kept }) : new Promise(() => {}),
    // A null text deletes the draft. Even then `kept` becomes an object, since something has been
    // told by now.
    send(channel, name, text) {
      if (channel !== 'app:keep-text') return
      kept ??= {}
      if (text === null) delete kept[String(name)]
      else kept[String(name)] = String(text)
    },
    on: (channel, run) => {
      pushes.set(channel, run)
      return () => pushes.delete(channel)
    },
  },
  'linux',
)
/**
 * Something must be following the connection by now: without a listener in the map, this call
 * throws.
 */
const connection = (online: boolean) =>
  pushes.get('connectivity:changed')!({ online, since: 0, nextCheckAt: null, checking: false })

beforeEach(() => setApiCacheScope('ines', 'halden'))
afterEach(() => {
  localStorage.clear()
  vi.restoreAllMocks()
})

/**
 * The scope comes after this prefix in an item's name, so the answers of all users and workspaces
 * are counted together.
 */
const cachedItems = () => Object.keys(localStorage).filter(name => name.startsWith('plovin.api.1.'))

describe('the cache of answers', () => {
  test('keeps those of each user and workspace apart', () => {
    // Null is an answer like any other, while `undefined` says that there is none. Mixing them up
    // would ask anew for what is known to be empty.
    writeApiCache('projects.list', null)
    expect(readApiCache('projects.list')).toBeNull()
    setApiCacheScope('ines', 'other')
    expect(readApiCache('projects.list')).toBeUndefined()
    setApiCacheScope()
    expect(readApiCache('projects.list')).toBeUndefined()
  })

  test('names a request by its source and what it depends on', () => {
    // JSON has no form for a list that contains itself. It must still get a key, and one that
    // differs from the key without arguments.
    const circular: unknown[] = []
    circular.push(circular)
    const keys = [apiCacheKey('a'), apiCacheKey('a', [1]), apiCacheKey('a', [2]), apiCacheKey('a', circular)]
    expect(new Set(keys).size).toBe(4)
    expect(keys[0]).toMatch(/^[0-9a-z]+$/)
  })

  test('drops the oldest of more than 80, what can’t be read first', () => {
    const clock = vi.spyOn(Date, 'now')
    for (let at = 1; at <= 79; at++) {
      clock.mockReturnValue(at)
      writeApiCache(`item ${at}`, at)
    }
    // With the 79 answers this makes 80 items, and `item 80` makes 81, so one has to go: the
    // broken one, although it came later than `item 1`. Then `item 81` makes 81 again, and `item
    // 1` goes, although it belongs to another user: the limit holds over all scopes.
    localStorage.setItem('plovin.api.1._.broken', 'not JSON')
    clock.mockReturnValue(80)
    writeApiCache('item 80', 80)
    expect(localStorage.getItem('plovin.api.1._.broken')).toBeNull()
    setApiCacheScope('rui', 'halden')
    clock.mockReturnValue(81)
    writeApiCache('item 81', 81)
    expect(cachedItems()).toHaveLength(80)
    setApiCacheScope('ines', 'halden')
    expect(readApiCache('item 1')).toBeUndefined()
    expect(readApiCache('item 2')).toBe(2)
  })

  test('leaves out what is too long, and makes room when the storage is full', () => {
    writeApiCache('empty', '')
    // What the wrapping takes when the text is empty. With it, `long` comes to exactly 400,000
    // characters, the most that is kept, and `longer` to one more.
    const overhead = localStorage.getItem(cachedItems()[0]!)!.length
    writeApiCache('long', 'x'.repeat(400_000 - overhead))
    writeApiCache('longer', 'x'.repeat(400_001 - overhead))
    expect(readApiCache('long')).toBeDefined()
    expect(readApiCache('longer')).toBeUndefined()

    // The browser's own limit, some 5 million characters.
    for (let i = 0; i < 14; i++) writeApiCache(`filler ${i}`, 'x'.repeat(390_000))
    // The 14 fillers alone are 5,460,000 characters, so not everything fits. `long` is older than
    // each of them and has made way.
    expect(readApiCache('filler 13')).toBeDefined()
    expect(readApiCache('long')).toBeUndefined()
  })

  test('counts a refresh in and out once, and only over a cached answer', async () => {
    const { result } = await renderHook(useRefreshing)
    // Nothing is cached under this name, so there is no old answer on the screen that could be
    // refreshed.
    trackCachedRefresh('new')
    expect(result.current).toBe(false)
    writeApiCache('known', 1)
    const done = trackCachedRefresh('known')
    await vi.waitFor(() => expect(result.current).toBe(true))
    done()
    // The second call must change nothing. If the count fell to -1, the next refresh would only
    // bring it to 0 and wouldn't be seen.
    done()
    await vi.waitFor(() => expect(result.current).toBe(false))
    const again = trackCachedRefresh('known')
    await vi.waitFor(() => expect(result.current).toBe(true))
    // The count is shared by the whole window, so it is left at 0 for the tests that follow.
    again()
  })
})

/** A request that answers when the test says so. */
function deferred() {
  // One entry for each request, in the order of asking: `pending[1]` can be settled before
  // `pending[0]`, as when a slow answer is overtaken.
  const pending: { resolve: (result: Result<string>) => void; reject: (error: Error) => void }[] = []
  const request = () =>
    new Promise<Result<string>>((resolve, reject) => {
      pending.push({ resolve, reject })
    })
  return { request, pending }
}

const passed = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

describe('loading', () => {
  test('shows the cached answer, then the fresh one, and keeps it through a failure', async () => {
    const { request, pending } = deferred()
    const load = () => renderHook(() => useApi('pipeline.getProject', request, ['prj_1']))
    const first = await load()
    expect(first.result.current).toMatchObject({ data: null, loading: true, refreshing: false })
    pending[0]!.resolve(ok('one'))
    await vi.waitFor(() => expect(first.result.current).toMatchObject({ data: 'one', loading: false }))
    await first.unmount()

    // The same source and arguments find the first hook's answer in the cache. `loading` means
    // that there is nothing to show yet, `refreshing` that a newer answer is awaited over an old
    // one.
    const { result } = await load()
    expect(result.current).toMatchObject({ data: 'one', loading: false, refreshing: true })
    pending[1]!.resolve(fail('network_error', 'It took too long.'))
    await vi.waitFor(() => expect(result.current.error).toBe('It took too long.'))
    expect(result.current).toMatchObject({ data: 'one', refreshing: false })

    result.current.reload()
    await vi.waitFor(() => expect(pending).toHaveLength(3))
    // A `fail` result brings a message of its own, as above. For a rejection the hook shows its
    // general text, and not the thrown `gone`.
    pending[2]!.reject(new Error('gone'))
    await vi.waitFor(() => expect(result.current.error).toBe('Couldn’t load the data.'))
  })

  test('drops the answer to what is no longer asked', async () => {
    const { request, pending } = deferred()
    const { result, rerender } = await renderHook(id => useApi('pipeline.getProject', request, [id]), {
      initialProps: 'prj_1',
    })
    await rerender('prj_2')
    // The second request is answered first. If the late answer to `prj_1` were taken, the screen
    // for `prj_2` would show the wrong project.
    pending[1]!.resolve(ok('two'))
    await vi.waitFor(() => expect(result.current.data).toBe('two'))
    pending[0]!.resolve(ok('one'))
    await Promise.resolve()
    expect(result.current.data).toBe('two')
  })

  test('asks again for what may have changed, and shows what it has meanwhile', async () => {
    const { request, pending } = deferred()
    const { result, rerender } = await renderHook(
      asOf => useApi('pipeline.getArtifacts', request, ['prj_1'], { asOf }),
      { initialProps: 'monday' },
    )
    pending[0]!.resolve(ok('one'))
    await vi.waitFor(() => expect(result.current.data).toBe('one'))
    // `asOf` asks again but is no part of the request's name. So the old answer stays on the
    // screen, and the new one takes its place in the cache: one item at the end, not two.
    await rerender('tuesday')
    expect(result.current).toMatchObject({ data: 'one', loading: false, refreshing: true })
    pending[1]!.resolve(ok('two'))
    await vi.waitFor(() => expect(result.current).toMatchObject({ data: 'two', refreshing: false }))
    expect(cachedItems()).toHaveLength(1)
  })

  test('caches under the user who asked, whoever is signed in by then', async () => {
    const { request, pending } = deferred()
    const { result } = await renderHook(() => useApi('workspace.members', request))
    // The scope changes while the request is open. The answer belongs to the scope in which it was
    // asked for, or the second user would find the first one's members.
    setApiCacheScope('rui', 'halden')
    pending[0]!.resolve(ok('of Ines'))
    await vi.waitFor(() => expect(result.current.data).toBe('of Ines'))
    expect(cachedItems()).toEqual([expect.stringContaining('ines:halden')])
  })

  test('begins anew when the connection returns, and only then', async () => {
    const { request, pending } = deferred()
    await renderHook(() => useApi('runs.list', request))
    // The connection is there from the start, so a second `true` is no return. Only the step from
    // false to true asks again.
    connection(true)
    connection(false)
    // Gives a wrong request time to show itself before its absence is checked.
    await new Promise(resolve => setTimeout(resolve, 20))
    expect(pending).toHaveLength(1)
    connection(true)
    await vi.waitFor(() => expect(pending).toHaveLength(2))
  })
})

describe('what comes at the wrong moment', () => {
  test('a slow answer is waited for, however often it is looked at, and no failure flickers meanwhile', async () => {
    const { request, pending } = deferred()
    const { result } = await renderHook(() => useApi('runs.list', request, [], { everyMs: 20 }))
    // Some five periods of 20 ms go by, but none of them adds a request while the first is open.
    await passed(100)
    expect(pending).toHaveLength(1)
    pending[0]!.resolve(fail('network_error', 'It took too long.'))
    await vi.waitFor(() => expect(pending).toHaveLength(2))
    // The second request is already on its way here. The error stays until it is answered, since
    // clearing it at each period would make it flicker.
    expect(result.current).toMatchObject({ loading: false, error: 'It took too long.' })
    pending[1]!.resolve(ok('there'))
    await vi.waitFor(() => expect(result.current).toMatchObject({ data: 'there', error: null }))
  })

  test('an answer that was on its way knows nothing of a change', async () => {
    const { request, pending } = deferred()
    const { result, act } = await renderHook(() => useApi('word', request))
    // The first request is still open, so its answer is older than what is set here, and must not
    // undo it.
    await act(() => result.current.set('mine'))
    await act(() => pending[0]!.resolve(ok('theirs')))
    expect(result.current).toMatchObject({ data: 'mine', loading: false })
    // These are requests 1 and 2, after the first one, 0. Request 2 is answered before 1, whose
    // answer is then out of date although it arrives last.
    await act(() => result.current.reload())
    await act(() => result.current.reload())
    await act(() => pending[2]!.resolve(ok('newest')))
    await act(() => pending[1]!.resolve(ok('late')))
    expect(result.current).toMatchObject({ data: 'newest', refreshing: false })
  })

  test('where the main process pushes, whatever comes last is the newest, and there again next time', async () => {
    const { request, pending } = deferred()
    let push: (data: string) => void = () => {}
    const follow = (take: typeof push) => {
      // Keeps the function through which the hook takes pushed values, so that the test can push
      // in the main process's place.
      push = take
      return () => {}
    }
    const open = () => renderHook(() => useApi('stage', request, [], { follow }))
    const { result, act, unmount } = await open()
    await act(() => push('begun'))
    expect(result.current).toMatchObject({ data: 'begun', loading: false })
    // Unlike after `set`, the answer wins over what came before it: with `follow`, the order of
    // arrival decides.
    await act(() => pending[0]!.resolve(ok('read')))
    expect(result.current.data).toBe('read')
    await act(() => push('done'))
    await unmount()
    // No request has ever been answered with `done`. A pushed value is remembered as well, and
    // shown at once while the hook asks again.
    expect((await open()).result.current).toMatchObject({ data: 'done', remembered: true, refreshing: true })
  })

  test('without a request nothing is asked, and nothing of another one is left', async () => {
    const request = vi.fn(async () => ok('one'))
    const { result, rerender } = await renderHook(wanted => useApi('word', wanted && request), {
      initialProps: true,
    })
    await vi.waitFor(() => expect(result.current.data).toBe('one'))
    await rerender(false)
    // Asking by hand without a request has to end quietly too.
    await result.current.load()
    expect(result.current).toMatchObject({ data: null, loading: false, refreshing: false })
    expect(request).toHaveBeenCalledOnce()
  })
})

describe('what is polled', () => {
  const see = (state: 'visible' | 'hidden') => {
    // A test can't hide the window itself, so it changes what the browser reports and sends the
    // event that goes with it.
    vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(state)
    document.dispatchEvent(new Event('visibilitychange'))
  }

  test('is asked for in every period while the window can be seen', async () => {
    see('hidden')
    // Answers with the number of calls so far, so `data` tells how often it was asked. The first
    // request goes out even though the window is hidden; only the repeats wait until it can be
    // seen.
    const request = vi.fn(async () => ok(request.mock.calls.length))
    const { result, act } = await renderHook(() => useApi('count', request, [], { everyMs: 50 }))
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
    let answer: () => Result<string> = () => ok('first')
    const hook = () => renderHook(() => useApi('word', async () => answer(), ['a']))
    const { result, act, unmount } = await hook()
    await vi.waitFor(() => expect(result.current.data).toBe('first'))
    const { updatedAt } = result.current
    expect(updatedAt).toBeGreaterThan(0)

    answer = () => fail('network_error', 'It is away.')
    await act(() => result.current.reload())
    await vi.waitFor(() => expect(result.current.errorCode).toBe('network_error'))
    expect(result.current).toMatchObject({ data: 'first', loading: false, updatedAt })

    // Changes what is shown but not the cache, which keeps the last real answer. That is why the
    // next hook begins with `first` and not with `mine`.
    await act(() => result.current.set('mine'))
    expect(result.current.data).toBe('mine')
    expect(readApiCache(apiCacheKey('word', ['a']))).toBe('first')
    await unmount()
    answer = () => {
      throw new Error('gone')
    }
    const again = await hook()
    // The answer comes from the cache, and none has arrived in this hook's own life, so it has no
    // time to tell.
    expect(again.result.current).toMatchObject({ data: 'first', loading: false, updatedAt: null })
    await vi.waitFor(() => expect(again.result.current.error).toBe('Couldn’t load the data.'))
  })
})

test('a push is not undone by an answer that was on its way', async () => {
  let answer: (status: typeof OFF_STATUS) => void = () => {}
  let push: (status: typeof OFF_STATUS) => void = () => {}
  const support = {
    ...window.plovin!.remoteSupport,
    status: () => new Promise<typeof OFF_STATUS>(resolve => (answer = resolve)),
    onChange: (listener: typeof push) => {
      push = listener
      return () => {}
    },
  }
  const store = createRemoteSupportStore(() => support)
  store.subscribe(() => {})
  push({ ...OFF_STATUS, phase: 'waiting' })
  // This status was asked for before the push and is older than `waiting`. It is dropped, but the
  // store counts as loaded all the same.
  answer(OFF_STATUS)
  await Promise.resolve()
  expect(store.getSnapshot()).toMatchObject({ loaded: true, status: { phase: 'waiting' } })
  expect(await store.allowCode([])).toEqual({ ok: false, message: 'Pick at least one project.' })
})

describe('what is typed and not sent', () => {
  const draft = (key: string) => renderHook(() => useDraft(key, ''))

  test('is there again when its screen is, for the same user and place', async () => {
    const first = await draft('message')
    await first.act(() => first.result.current[1]('Wake the officer'))
    expect(first.result.current[0]).toBe('Wake the officer')
    await first.unmount()
    expect((await draft('message')).result.current[0]).toBe('Wake the officer')
    expect((await draft('feedback')).result.current[0]).toBe('')
    // Drafts follow the scope of the cache, so another workspace is enough to hide them.
    setApiCacheScope('ines', 'other')
    expect((await draft('message')).result.current[0]).toBe('')
  })

  test('is there again when the browser has lost its last seconds', async () => {
    const { result, act } = await draft('message')
    await act(() => result.current[1]('Wake the'))
    // Two states that the browser's storage might fall back to: `early` has half of the message,
    // and `late` still has the second draft, which is emptied afterwards. The main process was
    // told of each change, so its texts must win both times: the whole message comes back, and the
    // sent one doesn't.
    const early = { ...localStorage }
    await act(() => result.current[1]('Wake the officer'))
    const sent = await draft('sent')
    await sent.act(() => sent.result.current[1]('Hello'))
    const late = { ...localStorage, 'plovin:other': 'stays' }
    await sent.act(() => sent.result.current[1](''))
    for (const stored of [early, late]) {
      localStorage.clear()
      for (const [name, text] of Object.entries(stored)) localStorage.setItem(name, text)
      await restoreTexts()
      expect((await draft('message')).result.current[0]).toBe('Wake the officer')
      expect((await draft('sent')).result.current[0]).toBe('')
    }
    // Restoring replaces the drafts and must leave other items alone.
    expect(localStorage.getItem('plovin:other')).toBe('stays')

    // The main process has never written anything down.
    kept = null
    // Now it goes the other way: what the browser still has is handed to the main process. The
    // texts are kept as JSON, hence the quotes within the string.
    await restoreTexts()
    expect(Object.values(kept ?? {})).toEqual(['"Wake the officer"'])
  })

  test('leaves nothing behind once it is sent', async () => {
    const { result, act } = await draft('message')
    await act(() => result.current[1]('Wake the officer'))
    await act(() => result.current[1](''))
    // The item itself has to go; an empty text left under its name would still count.
    expect(localStorage).toHaveLength(0)
  })

  test('is kept in the place of old answers when the storage is full', async () => {
    // These 5,460,000 characters are more than the storage holds, so a draft of 300,000 needs
    // answers to make way. They can be asked for again, and what somebody typed can't.
    for (let index = 0; index < 14; index++) writeApiCache(`answer ${index}`, 'x'.repeat(390_000))
    const { result, act, unmount } = await draft('document')
    const text = 'y'.repeat(300_000)
    await act(() => result.current[1](text))
    await unmount()
    expect((await draft('document')).result.current[0]).toBe(text)
  })
})
