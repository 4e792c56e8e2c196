/*
 * Tests what the team's screens share: mentions, attachment lines, the list of members and the
 * loading of the overview. All but the last call plain functions with the fixtures. The last one
 * renders a hook, which gets its data from the fake bridge.
 */
import { describe, expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { resetBridge } from '../../for-tests/fake-bridge'
import { ATTACHMENTS, exampleTeam } from '../messages/for-tests'
import { attachmentMeta, filterMembers, mentionQuery, sortMembers, useTeamOverview } from '.'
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
  // The caret stays where it was, so text behind it must not matter.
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
    // Zoe is passed in first but expected last: without a last activity she ties with Tomas at 0,
    // and ties keep the order by name. `YOU` and `JONAS` tie as well, as they share one timestamp.
    const zoe = memberOf('Zoe Adams')
    expect(names(sortMembers([zoe, ...MEMBERS], 'activity'))).toEqual([
      'Ines',
      'Jonas',
      'Aiko',
      'Samuel',
      'Maximiliane',
      'Lena',
      'Tomas',
      'Zoe',
    ])
    expect(names(sortMembers(MEMBERS, 'name')).slice(0, 2)).toEqual(['Aiko', 'Ines'])
  })

  test('are found by what their row shows, within a project when one is chosen', () => {
    // A blank search is trimmed to an empty string, which every name contains.
    expect(filterMembers(MEMBERS, '  ')).toEqual(MEMBERS)
    expect(filterMembers(MEMBERS, 'OWNER')).toEqual([YOU])
    expect(filterMembers(MEMBERS, 'failed run')).toEqual([JONAS])
    expect(filterMembers(MEMBERS, '', TIDEWATCH.id)).toEqual([YOU, AIKO])
    // The project is checked before the text: `JONAS` matches by name but works on `WAREHOUSE`.
    expect(filterMembers(MEMBERS, 'jonas', TIDEWATCH.id)).toEqual([])
  })
})

test('the overview of the team', async () => {
  // The answers must be in place before the hook renders and asks for them.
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
