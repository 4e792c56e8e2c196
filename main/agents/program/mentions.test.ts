import { expect, test } from 'vitest'
import { withoutOutsideFiles } from './mentions'

test('takes the force from every path that may lead out of the checkout, and from nothing else', () => {
  const out = [
    ...['~/.ssh/id_ed25519', '"~/my keys/id"', '/etc/passwd', '../key', 'docs/../../key', './../key'],
    ...['C:\\\\Users\\\\me', '$HOME/key', 'notes', 'Notes/key', './notes/key,'],
  ]
  for (const path of out)
    for (const before of ['', 'see ', 'see:', '\n', '(', '<spec>'])
      expect(withoutOutsideFiles(`${before}@${path} now`, ['notes'])).toBe(`${before}@\u2060${path} now`)
  for (const text of [
    '@types/node',
    'ines@example.com',
    '@media (x)',
    'see @docs/plan.md',
    '@ines: hello',
    '`@/x`',
  ])
    expect(withoutOutsideFiles(text, ['notes'])).toBe(text)
  for (const text of ['x@', '`@', '"@'])
    for (const path of ['my%20notes/key', 'my\\%20notes/key', 'docs/my links/key'])
      expect(withoutOutsideFiles(text + path, ['my%20notes', 'docs/my links'])).toBe(`${text}\u2060${path}`)
})
