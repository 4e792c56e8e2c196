/*
 * Checks the wizard's answers from the outside in: first through the bridge, against a real
 * onboarding.json in a test shell, then `clean` and `modelName` as plain functions, and last
 * `describeDevice` with made-up program output. The requests in the first test build on each
 * other, since each one finds the file as the earlier ones left it.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testShell } from '../for-tests'
import { describeDevice, type Readers } from './device'
import { registerOnboardingHandlers } from './handlers'
import { modelName } from './model-name'
import { clean } from './state'

test('each user goes on in the wizard where they stopped', async () => {
  const { ask, userData } = testShell(registerOnboardingHandlers)
  const file = join(userData, 'onboarding.json')
  // This isn't JSON, so it has to count as a file without states: the first `get` answers null,
  // and the first save replaces it.
  writeFileSync(file, 'broken')
  expect(await ask('onboarding:get', 'ines')).toBeNull()
  const state = clean({ step: 'template', steps: { repository: 'done' } })
  expect(await ask('onboarding:save', 'ines', state)).toEqual(state)
  await ask('onboarding:save', 'ben', clean({}))
  expect(await ask('onboarding:get', 'ines')).toEqual(state)
  // The second user's save adds a key and leaves the first user's state in place.
  expect(Object.keys(JSON.parse(readFileSync(file, 'utf8')))).toEqual(['ines', 'ben'])
  expect(statSync(file).mode & 0o777).toBe(0o600)

  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  await expect(ask('onboarding:save', '', state)).rejects.toThrow('No user to save the wizard progress for.')
  expect(await ask('onboarding:device')).toEqual({
    model: expect.stringMatching(/./),
    os: expect.stringMatching(/^\w+ \d/),
  })
})

test('a state is kept in its proper form only', () => {
  const given = {
    step: 'deploy',
    steps: { deploy: 'done', template: 'maybe', repository: 'done' },
    templateId: 'x'.repeat(200),
    startedAt: '2025-03-01T10:00:00Z',
    finishedAt: 'soon',
  }
  // `deploy` is no wizard step, so `step` falls back to the first one and the outcome of `deploy`
  // is dropped. `maybe` is no outcome, 200 characters are cut to 120, and `soon` can't be parsed
  // as a time.
  expect(clean(given)).toEqual({
    step: 'repository',
    steps: { repository: 'done' },
    templateId: 'x'.repeat(120),
    startedAt: '2025-03-01T10:00:00Z',
    finishedAt: null,
  })
  expect(clean({ templateId: '' }).templateId).toBeNull()
})

// Lenovo's name comes from the version, unless that is a placeholder: then the product,
// 20XW0026US, steps in. A product that already begins with its brand doesn't get it twice, and a
// placeholder as vendor leaves the product alone.
test.each([
  ['LENOVO', '20XW0026US', 'ThinkPad X1  Carbon Gen 9 ', 'Lenovo ThinkPad X1 Carbon Gen 9'],
  ['LENOVO', '20XW0026US', 'Not Specified', 'Lenovo 20XW0026US'],
  ['Dell Inc.', 'XPS 13 9310', null, 'Dell XPS 13 9310'],
  ['ASUSTeK COMPUTER INC.', 'ASUS TUF Gaming A15', '1.0', 'ASUS TUF Gaming A15'],
  ['Framework Computer Inc', 'Laptop 13', 'A7', 'Framework Laptop 13'],
  ['O.E.M.', 'Desk', undefined, 'Desk'],
  ['HP', 'To be filled by O.E.M.', '0000', null],
])('%s, %s, %s is the model %s', (vendor, product, version, model) =>
  expect(modelName(vendor, product, version)).toBe(model),
)

const readers = (programs: Record<string, string>): Readers => ({
  // A program that isn't listed prints nothing, so the rows with `{}` show the names that are left
  // when nothing can be found out.
  run: async file => programs[file] ?? '',
  readFile: async () => null,
  env: { SystemRoot: 'D:\\Win' },
})
const bios = `
HKEY_LOCAL_MACHINE\\HARDWARE\\DESCRIPTION\\System\\BIOS
    SystemManufacturer    REG_SZ    HP
    SystemProductName    REG_SZ    EliteBook 840
    BiosMajorRelease    REG_DWORD    0x1
    SystemVersion    REG_SZ
`.replaceAll('\n', '\r\n')

// The first row finds its program only if the path is built from `SystemRoot`, here D:\Win. Both
// Windows rows have kernel 10.0, so the build number has to tell 11 from 10.
test.each([
  ['windows', '10.0.22631', { 'D:\\Win\\System32\\reg.exe': bios }, 'HP EliteBook 840', 'Windows 11'],
  ['windows', '10.0.19045', {}, 'This PC', 'Windows 10'],
  [
    'mac',
    '23.5.0',
    {
      '/usr/sbin/system_profiler': '{"SPHardwareDataType":[{"machine_name":"MacBook Pro"}]}',
      '/usr/bin/sw_vers': '15.0.0\n',
    },
    'MacBook Pro',
    'macOS 15',
  ],
  ['mac', '23.5.0', {}, 'This Mac', 'macOS'],
  ['linux', '6.8.0', {}, 'This computer', 'Linux 6.8'],
] as const)('a computer with %s %s', async (family, kernel, programs, model, os) => {
  expect(await describeDevice(family, kernel, readers(programs))).toEqual({ model, os })
})
