/*
 * Checks that an overview put together from separately compressed groups unpacks to one valid JSON
 * text, with only the asking member marked.
 */
import { gunzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import type { TeamMember, TeamOverview } from '../../main/team/records'
import { zippedOverview } from './overview'

test('a shared overview holds everybody once, and tells each member who they are', async () => {
  // With groups of 100, 201 members make three: two full ones and a last one with a single member.
  const members = Array.from({ length: 201 }, (_, index) => ({
    id: `mbr_${index}`,
    displayName: 'Zoë',
    isYou: false,
  })) as TeamMember[]
  const workspace = { name: 'Home' }
  const seenBy = await zippedOverview({ workspace, members, projects: [] as unknown } as TeamOverview)
  // Places 0 and 99 are the edges of the first group, 100 begins the second, and 200 is alone in
  // the third, so a wrong comma or group index would show.
  for (const place of [0, 99, 100, 200]) {
    const { data } = JSON.parse(gunzipSync((await seenBy(`mbr_${place}`)) ?? '').toString())
    expect(data).toEqual({
      workspace,
      projects: [],
      members: members.with(place, { ...members[place], isYou: true } as TeamMember),
    })
  }
  expect(await seenBy('mbr_new')).toBeNull()
})
