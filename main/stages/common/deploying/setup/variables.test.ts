import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { parseEnv, readEnvExample, takeVariables } from './variables'

/** The variables, or why they can't be read. */
const readVariables = (text: string) => {
  try {
    return parseEnv(text)
  } catch (error) {
    return (error as Error).message
  }
}
const TOO_MANY = Array.from({ length: 201 }, (_, index) => `V${index}=1`).join('\n')
const KEY = 'MIIEvQIBADANBgkqhkiG9w0BAQEFAASC'

test.each<[string, Record<string, string> | string]>([
  ['export KEY=1\r\n\r\n# no\nKEY = 2 ', { KEY: '2' }],
  ['KEY="a # b"', { KEY: 'a # b' }],
  [`KEY='say "hi"'  # greets "all"`, { KEY: 'say "hi"' }],
  ['KEY=a # b # c', { KEY: 'a' }],
  ['KEY=a#b=c', { KEY: 'a#b=c' }],
  ['KEY= # nothing yet', { KEY: '' }],
  ['KEY', { KEY: '' }],
  ['KEY="open', { KEY: '"open' }],
  ['# one\n# two\nMY-KEY=1', 'Variables, line 3: “MY-KEY” isn’t a valid name.'],
  [`${'a '.repeat(30)}=1`, `Variables, line 1: “${'a '.repeat(20)}” isn’t a valid name.`],
  ['A=1\nB=2\0', 'Variables, line 2: values must fit on one line.'],
  [TOO_MANY, 'Up to 200 variables.'],
  // A key or an address that was pasted in the wrong place isn't repeated.
  [`A=1\n${KEY}/9`, 'Variables, line 2: this isn’t NAME=value.'],
  [`${KEY}+9==`, 'Variables, line 1: this isn’t NAME=value.'],
  ['postgres://shop:hunter2@db/shop?ssl=on', 'Variables, line 1: this isn’t NAME=value.'],
])('the variables %j are %j', (text, variables) => expect(readVariables(text)).toEqual(variables))

test('an example file can be saved as it is shown', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'example '))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  expect(await readEnvExample(folder)).toBeNull()

  // A link could show any file of the user's in the dialog.
  symlinkSync('/etc/environment', join(folder, '.env.example'))
  writeFileSync(join(folder, '.env.sample'), '# Nothing here\n')

  const lines = ['', '# The shop', 'A="x # y"', '', '', `B='"b"'`, 'A=again', 'not a name', 'C=1 # one', '']
  writeFileSync(join(folder, '.env.dist'), lines.join('\r\n'))

  const example = await readEnvExample(folder)
  expect(example).toEqual({
    file: '.env.dist',
    keys: ['A', 'B', 'C'],
    text: `# The shop\nA="x # y"\n\nB='"b"'\nC=1`,
  })
  expect(parseEnv(example!.text)).toEqual({ A: 'x # y', B: '"b"', C: '1' })
})

test.each([
  [
    "Set these:\nexport NEW='a b'\nDATABASE_URL=undefined\nfrom=me",
    'Set these:\nNEW=***\nDATABASE_URL=***\nfrom=me',
    { NEW: 'a b' },
    ['DATABASE_URL'],
  ],
  // A message with nothing but variables also overwrites old values.
  ['DATABASE_URL = new\n\nNEW=1', 'DATABASE_URL=***\n\nNEW=***', { DATABASE_URL: 'new', NEW: '1' }, []],
  ['Why is PORT=1 there?', 'Why is PORT=1 there?', {}, []],
])('the message %j shows no value, and overwrites none by chance', (message, text, variables, offered) =>
  expect(takeVariables(message, { DATABASE_URL: 'old' }, '***')).toEqual({ text, variables, offered }),
)

// The other lines of such a value would be sent to the agent as words.
test.each([
  ['KEY=-----BEGIN PRIVATE KEY-----\nMIIEvQIB\n-----END PRIVATE KEY-----', true],
  ['Use this:\nKEY="first\nsecond"', true],
  ['KEY="one" # first\nOTHER="two"', false],
  ['KEY="open\nand that’s all', false],
])('the message %j has a value of several lines: %s', (message, isRefused) => {
  const take = () => takeVariables(message, {}, '***')
  if (isRefused) expect(take).toThrow('KEY: values must fit on one line.')
  else expect(take().text).toContain('KEY=***')
})
