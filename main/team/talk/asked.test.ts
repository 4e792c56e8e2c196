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
])('“%s” asks for an approval', text => expect(humanAskedToApprove(text)).toBe(true))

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
])('“%s” asks for none', text => expect(humanAskedToApprove(text)).toBe(false))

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
])('“%s” asks for a signal: %s', (text, asked) => expect(humanAskedToWait(text)).toBe(asked))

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
  expect(taken.text).toMatch(text)
})
