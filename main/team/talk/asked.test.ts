/*
 * Pins down which messages count as a person's order to approve or to notify, and how a teammate's
 * reply is split into its text and a reason for waiting. The tables call pure functions on plain
 * strings, so rows share no state and may stand in any order. The first two tables belong
 * together: a looser pattern that wins a phrase for the first can let one through in the second. A
 * final test bounds the time spent on very long input.
 */
import { expect, test } from 'vitest'
import { humanAskedToApprove, humanAskedToWait } from './asked'
import { takeWaitOnHuman } from './wait-line'

test.each([
  'approve',
  'Looks good to me. Approve it, please.',
  'Go ahead and approve what you have',
  'You can approve SPEC.md now',
  'Don’t forget to approve the features.',
  'No, approve it as it is.',
  'Approve the SPEC. What comes next?',
  'I approve',
  'pode aprovar',
  'Podes aprovar isso',
  'Aprove o SPEC',
  'Não, pode aprovar.',
  'Está ótimo, autorizo.',
  'aceite o SPEC',
  'Está bom, aprove-o',
  'This is what I wanted, approve it',
  'Looks good to me\napprove it',
  'Approve “Shop” so that we can go on',
  'I’d like you to approve it',
])('“%s” asks for an approval', text => expect(humanAskedToApprove(text)).toBe(true))

// A single prohibition or withdrawal outweighs an order elsewhere: “Approve it. No wait, don’t
// approve it!” gives false although its first sentence alone would pass. Conditions and reports
// are looked for in everything before the verb, since in “Rui said, approve it” the part after the
// comma is empty and would pass as an order.
test.each([
  'Don’t approve this yet.',
  "Please don't, under any circumstances, approve it",
  'Do not approve the SPEC',
  'I won’t approve that',
  'Never approve without me',
  'Approve it. No wait, don’t approve it!',
  'Approve nothing until Friday',
  'Should I approve this?',
  'should I approve this',
  'Who can approve stage 02?',
  'Can you approve it',
  'Tell me what happens when I approve',
  'What is missing before I approve it',
  'If the tests pass, approve it',
  'Let me approve it myself',
  'Approve?',
  'approved',
  'The approval came late',
  'o SPEC foi aprovado',
  'não aprove ainda',
  'nao me aprova isso',
  'Ainda não pode aprovar',
  'Nunca aprove sem mim',
  'Devo aprovar isto?',
  'posso aprovar',
  'Quem pode aprovar a etapa 02?',
  'O que acontece se eu aprovar',
  'How is it going?',
  // Somebody else says it.
  'She said approve',
  'Rui said: “approve it”, but I’m not sure',
  'Rui said, approve it',
  '"Approve it", said Ana.',
  'My boss wants me to approve this today',
  '> Approve it.\n\nThat’s what he wrote.',
  'Ela disse para aprovar',
  'Sie sagte approve',
  // Somebody else is to do it.
  'Ana will approve it',
  'ping Ana, she has to approve',
  'A Ana vai aprovar',
  // Under a condition, or not now.
  'Approve it if the tests pass',
  'Approve it once the tests pass',
  'Approve it as soon as CI is green',
  'Provided the tests pass, approve it',
  'Approve only after Rui has looked',
  'Approve it tomorrow',
  'I’ll approve it later',
  'I would approve it with prices',
  'Fix the typo, then approve it once I have seen it',
  'aprove se os testes passarem',
  'Quando os testes passarem, aprove',
  'Aprove amanhã',
  'approve es, wenn die Tests grün sind',
  // Forbidden, or taken back.
  'Don’t\napprove',
  'Under no circumstances approve this',
  'I refuse to approve this',
  'Approve it. Actually, wait.',
  'Approve it — no, wait',
  'Aprove. Não, espera!',
  'Approve das bitte noch nicht',
  'Recuso-me a aprovar',
  // Of the product, or of the word.
  'Add an approve button to the screen',
  'The admin must approve each order',
  'Managers approve holidays, add that to the SPEC',
  'O gerente aprova os pedidos',
  'O usuário pode aprovar pedidos',
  'Explain the approve step',
  'To approve it, which button is it',
  'A aprovação vem depois',
])('“%s” asks for none', text => expect(humanAskedToApprove(text)).toBe(false))

// Questions and conditions are judged more loosely here than for approvals: “Can you notify me
// when you are ready?” counts, because neither the question mark nor the “when” is checked. “Who
// will notify me?” fails since “Who will” is no polite opening.
test.each([
  ['me avise quando terminar', true],
  ['Pode sinalizar a Ana', true],
  ['Quando acabar, me avisa', true],
  ['When it’s done, ping me.', true],
  ['Can you notify me when you are ready?', true],
  ['Don’t forget to signal me', true],
  ['How do we ping the server?', false],
  ['The app should notify users', false],
  ['signals are green', false],
  ['Don’t ping me', false],
  ['não me avise', false],
  ['Como sinalizar um erro no formulário?', false],
  ['O app avisa o usuário quando chega um pedido', false],
  ['Who will notify me?', false],
  ['She said: notify me', false],
])('“%s” asks for a signal: %s', (text, asked) => expect(humanAskedToWait(text)).toBe(asked))

// Each row holds the reply, the text that remains and the reason, which is null without a signal.
// With several signals the last reason wins, and it may stand on the line below the marker. A
// marker in the middle of a line stays ordinary text, and a reason of 300 characters is cut to
// 240.
test.each([
  ['All fine.', 'All fine.', null],
  ['Two ways.\n\nWAIT_ON_HUMAN: Pick one.', 'Two ways.', 'Pick one.'],
  ['a\n\nwait_on_human: One\n\nb\nWAIT_ON_HUMAN:\nTwo', 'a\n\nb', 'Two'],
  ['WAIT_ON_HUMAN:\nWAIT_ON_HUMAN: Two', /^Signaled the paired person/, 'Two'],
  ['WAIT_ON_HUMAN:', /^Signaled the paired person/, 'A decision is needed at the gate.'],
  ['I write WAIT_ON_HUMAN: then', 'I write WAIT_ON_HUMAN: then', null],
  [`Hm.\nWAIT_ON_HUMAN: ${'x'.repeat(300)}`, 'Hm.', 'x'.repeat(240)],
])('%j says “%s” and waits for %s', (reply, text, reason) => {
  const taken = takeWaitOnHuman(reply)
  expect(taken.reason).toBe(reason)
  // A string must occur in the text, while a pattern must match it. The patterns serve the replies
  // that consist of nothing but signals, where a substitute sentence takes the place of the empty
  // text.
  expect(taken.text).toMatch(text)
})

test('pages of text hold nothing up', () => {
  const since = performance.now()
  // Even the shortest text has 100,007 characters, far above the 4000 that are searched, so the
  // result is false because of length alone. A few commas before “approve” would count as an
  // order.
  for (const piece of [',', '\n ', 'ok ', "'a ", 'approve. ']) {
    expect(humanAskedToApprove(`${piece.repeat(100_000)}approve`)).toBe(false)
  }
  // In milliseconds, for the five texts together.
  expect(performance.now() - since).toBeLessThan(10_000)
})
