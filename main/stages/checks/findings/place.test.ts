/*
 * Runs `placeIn` on outputs of several kinds of programs, against a product folder made for the
 * test. Only files that exist in that folder, outside node_modules, may be the answer.
 */
import { expect, test } from 'vitest'
import { testProduct } from '../for-tests'
import { placeIn } from './place'

test('an error’s file is found in what a program prints', async () => {
  const root = testProduct({ 'src/pay.js': '', 'a.py': '', 'node_modules/x/i.js': '' })
  // Where an output names several files, the expected one shows what is believed: the line that
  // has thrown before the stack trace, and the first compiler error before the second. In the last
  // case each path is outside the product or doesn't exist.
  const places: [output: string, file: string | null, line?: number][] = [
    [`${root}/src/pay.js:3\nthrow new Error('No')\n^\n\nError: No\n    at ${root}/a.py:1:2`, 'src/pay.js', 3],
    [`file://${root}/src/pay.js:4\nthrow 1`, 'src/pay.js', 4],
    ['a.py(1,7): error TS2322: No.\nsrc/pay.js(2,1): error TS1: No.', 'a.py', 1],
    [
      `Traceback:\n  File "/usr/lib/python3/x.py", line 4, in run\n  File "${root}/a.py", line 9, in <module>`,
      'a.py',
      9,
    ],
    [`Error: Jest: Got error running globalTeardown - ${root}/src/pay.js, reason: No`, 'src/pay.js'],
    [`Error: No\n    at f (${root}/node_modules/x/i.js:1:2)\n    at ${root}/src/pay.js:5:1`, 'src/pay.js', 5],
    [`\n${root}/src/pay.js\n  1:7  error  Unused  no-unused-vars`, 'src/pay.js'],
    ['  bad\n\n  src/pay.js:2\n\n   1: import', 'src/pay.js', 2],
    ['✓ a.py (1 test)\n/etc/hosts.js:3\n../a.py:3\nsrc/gone.js:1:1: No', null],
  ]
  const found = await Promise.all(places.map(([output]) => placeIn(output, root)))
  // A case without a line expects null for it, and a case without a file expects null as the whole
  // answer.
  expect(found).toEqual(places.map(([, file, line = null]) => file && { file, line }))
})
