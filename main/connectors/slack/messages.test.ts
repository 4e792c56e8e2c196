import { expect, test } from 'vitest'
import { approvalMessage, completionSlackMessage, failureMessage, releaseNotesMessage } from './messages'
import { chunk, markdownToMrkdwn } from './mrkdwn'
import type { SlackMessage } from './post'

const textsOf = ({ text, blocks = [] }: SlackMessage): string[] => [
  text,
  ...blocks.map(block => {
    const { text, elements } = block as { text?: { text: string }; elements?: { text: string }[] }
    return text?.text ?? elements?.map(element => element.text).join() ?? ''
  }),
]

test.each([
  ['## **Fast** search ##', '*Fast search*'],
  ['- one\n  * two *times*\n+ three', '• one\n  • two _times_\n• three'],
  ['> a **b** and ~~c~~', '>a *b* and ~c~'],
  ['**a** *b* __c__ 2*3*4', '*a* _b_ *c* 2*3*4'],
  ['one\r\n\r\n\r\n---\r\n\r\ntwo', 'one\n\ntwo'],
  ['`**a** __b__` **c**', '`**a** __b__` *c*'],
  ['```js\n- **a**\n```', '```js\n- **a**\n```'],
  [
    '**[Help & more](https://a.example/*b*?c=1&d=2)**',
    '*<https://a.example/*b*?c=1&amp;d=2|Help &amp; more>*',
  ],
  [
    '![](https://a.example/1.png) [b](https://b.example/x|y)',
    '<https://a.example/1.png|https://a.example/1.png> <https://b.example/x%7Cy|b>',
  ],
])('%j is %j in Slack', (markdown, mrkdwn) => expect(markdownToMrkdwn(markdown)).toBe(mrkdwn))

test('nobody’s words call a whole channel or lead elsewhere than they say', () => {
  const words = '<!channel> <https://evil.example|shop.example.com> @channel @here [all](!everyone) [a](@U1)'
  const stage = { projectName: words, repository: words, stageNumber: 7, stageName: words }
  const messages = [
    approvalMessage({ ...stage, artifactName: words }),
    completionSlackMessage({ ...stage, next: { number: 8, name: words }, pipelineDone: false }),
    failureMessage({ ...stage, reason: `a < b & c > d\n${words}` }),
    releaseNotesMessage({
      projectName: words,
      version: words,
      url: null,
      body: words,
      drafted: words,
    }),
  ]
  // In a title, Slack shows every sign as it stands.
  const texts = messages.flatMap(textsOf).filter(text => !text.startsWith(':rocket:'))
  for (const text of texts) {
    expect(text).not.toMatch(/<[!@#h]/)
    expect(text).not.toMatch(/@(?:channel|here)/)
  }
  expect(messages[2]?.text).toContain(': a < b & c > d\n')
})

test('a stage’s messages name what is known, and leave out the rest', () => {
  const stage = { projectName: 'Shop', repository: 'acme/shop', stageNumber: 7, stageName: 'Testing' }
  const unknown = { projectName: null, repository: null, stageNumber: 7, stageName: null }
  expect(textsOf(approvalMessage({ ...stage, artifactName: 'TESTS.md', runNumber: 3 }))).toEqual([
    'Review needed — Shop: Stage 07 · Testing is waiting for approval.',
    ':eyes: *Review needed* — Shop\n*Stage 07 · Testing* is waiting for a person to review and approve it.\nArtifact: `TESTS.md`',
    '`acme/shop`  ·  Run #3  ·  Approve it in Plovin Arbenza',
  ])
  expect(approvalMessage(unknown).text).toBe('Review needed — Stage 07 is waiting for approval.')
  const next = { number: 8, name: 'Deploy' }
  expect(textsOf(completionSlackMessage({ ...stage, next, pipelineDone: false }))).toEqual([
    'Stage 07 · Testing completed — Shop. Next up: Stage 08 · Deploy.',
    ':white_check_mark: *Stage 07 · Testing completed* — Shop\nNext up: *Stage 08 · Deploy*.',
    '`acme/shop`',
  ])
  expect(textsOf(completionSlackMessage({ ...unknown, next: null, pipelineDone: true }))).toEqual([
    'Stage 07 completed. Every stage of the pipeline is done.',
    ':white_check_mark: *Stage 07 completed*\n:tada: Every stage of the pipeline is done.',
  ])
  const [text, quoted] = textsOf(failureMessage({ ...stage, reason: ` a\n${'b'.repeat(1000)}` }))
  expect(text).toBe(`Stage 07 · Testing failed — Shop: a\n${'b'.repeat(597)}…`)
  expect(quoted).toBe(`:x: *Stage 07 · Testing failed* — Shop\n>a\n>${'b'.repeat(597)}…`)
  expect(failureMessage({ ...unknown, reason: ' ' }).text).toBe('Stage 07 failed.')
})

test('release notes of any length fit into one message', () => {
  const notes = { projectName: 'Shop', version: 'v2', url: 'https://shop.example.com', drafted: null }
  expect(textsOf(releaseNotesMessage({ ...notes, body: '- Search' }))).toEqual([
    'Shop v2 is live at https://shop.example.com.',
    ':rocket: Shop v2 is live',
    'Production: <https://shop.example.com|shop.example.com>',
    '• Search',
    'Posted from Plovin Arbenza',
  ])
  const long = releaseNotesMessage({ ...notes, body: 'x'.repeat(47 * 2900) })
  expect(long.blocks).toHaveLength(50)
  expect(textsOf(long).at(-2)).toBe('_The notes go on in Plovin Arbenza._')
  expect(chunk('aaaaa\n\nbb\nc\nddd', 4)).toEqual(['aaaa', 'a\n', 'bb\nc', 'ddd'])
})
