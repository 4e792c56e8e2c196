/*
 * Checks the rules for Git addresses, branch names, project names, searching and the placement of
 * the branch list. Most are tables, with one row for each input and its expected result, and the
 * row's values complete the test's title. The functions are called directly, without rendering or
 * shared state, so the tests can run in any order.
 */
import { expect, test } from 'vitest'
import { isBranchName, isRepository, parseGitUrl } from '../../../common/repositories'
import { slugify } from '../new-project/names'
import { placeList } from './branch-list'
import { deriveNameFromUrl, matchesQuery } from './repository-names'

test.each([
  ['git@github.com:acme/shop.git/', 'ssh://git@github.com/acme/shop.git', 'acme/shop'],
  ['git@code.example:/srv/git/shop.git', 'ssh://git@code.example/srv/git/shop.git', 'git/shop'],
  ['code.example:acme/shop', 'ssh://code.example/acme/shop', 'acme/shop'],
  [' https://code.example/group/sub/app.GIT ', 'https://code.example/group/sub/app.GIT', 'sub/app'],
  ['ssh://git@code.example:2222/acme/shop', 'ssh://git@code.example:2222/acme/shop', 'acme/shop'],
])('%s is the repository %s', (text, url, name) => expect(parseGitUrl(text)).toEqual({ url, name }))

test.each([
  '',
  'github.com/acme/shop',
  'ftp://code.example/acme/shop',
  'https://code.example/shop',
  'https://',
])('“%s” is no repository', text => expect(parseGitUrl(text)).toBeNull())

// Text that starts with a dash could be taken for an option on a command line, and "c:shop/app"
// looks like "host:path" but begins with a drive letter. The cast is needed because `map` yields
// arrays of mixed values rather than pairs.
test.each([
  ...['acme/shop', 'https://code.example/shop', 'git@code.example:acme/shop.git'].map(text => [text, true]),
  ...[
    '/etc',
    'C:\\Users\\ines',
    'c:shop/app',
    'acme/..',
    '../shop',
    '--upload-pack=touch/x',
    'ssh://-oProxyCommand=x/a/b',
    '-x@code.example:acme/shop',
    'https://code.example/acme/shop\n--x',
    'ext::sh -c x',
    'https://code.example/',
    '',
  ].map(text => [text, false]),
] as [string, boolean][])('whether “%s” can be cloned: %s', (text, can) =>
  expect(isRepository(text)).toBe(can),
)

test.each([
  ...['main', 'feat/sign-in', 'release-1.2', 'größe'].map(name => [name, true]),
  ...[
    '',
    '-f',
    'HEAD',
    '--upload-pack=x',
    'a..b',
    'a b',
    '/main',
    'main/',
    'x.lock',
    'a@{1}',
    'a//b',
    'a/.b',
    'a:b',
  ].map(name => [name, false]),
] as [string, boolean][])('whether “%s” can be a branch: %s', (name, can) =>
  expect(isBranchName(name)).toBe(can),
)

test.each([
  ['https://code.example/acme/field-ops_app.git', 'Field Ops App'],
  ['git@github.com:shop', 'Shop'],
  ['https://code.example/acme/', 'Acme'],
  ['', ''],
])('%s names the project “%s”', (url, name) => expect(deriveNameFromUrl(url)).toBe(name))

// Accented letters aren't transliterated but replaced by a hyphen like other characters, and none
// is left at the ends. With no usable character, the result is "untitled".
test.each([
  ['Field Ops App', 'field-ops-app'],
  ['Gestão de Clínicas!', 'gest-o-de-cl-nicas'],
  ['Łódź Straßenfest', 'd-stra-enfest'],
  ['!?', 'untitled'],
])('the project “%s” gets the repository %s', (name, slug) => expect(slugify(name)).toBe(slug))

test('a repository matches when every word is in its name or description', () => {
  // The words may be spread over both texts: "shop" is in the name and "api" in the description.
  // Extra spaces and upper case make no difference.
  expect(matchesQuery({ name: 'acme/shop', description: 'Public API' }, ' shop  api')).toBe(true)
  expect(matchesQuery({ name: 'acme/api', description: null }, 'shop api')).toBe(false)
})

test.each([
  ['under the field', 300, { top: 336, maxHeight: 240 }],
  ['over it, where there is more room', 600, { bottom: 124, maxHeight: 240 }],
  ['within the room that there is', 500, { top: 536, maxHeight: 172 }],
])('branches open %s', (_, top, placed) => {
  // The field is 32 high in a window of 720. At 300 it ends at 332, and the list starts 4 below,
  // at 336. At 600 the list opens upwards, 720 - 600 + 4 = 124 from the bottom. At 500 it starts
  // at 536 and is cut to 172, which leaves 12 at the window's edge.
  expect(placeList({ top, bottom: top + 32, left: 20, width: 300 }, 720)).toEqual({
    left: 20,
    width: 300,
    ...placed,
  })
})
