/*
 * Checks how a repository's path becomes an image's name: in lower case, without separators at the
 * ends of a part, and with “app” where nothing is left of it.
 */
import { expect, test } from 'vitest'
import { testStep } from './for-tests'
import { imageName } from './names'

test.each([
  ['Acme/Shop.web_2', 'acme/shop.web_2'],
  ['acme/_shop-', 'acme/shop'],
  ['acme/.github', 'acme/github'],
  ['acme/a..b._c--d', 'acme/a-b-c--d'],
  ['acme/-', 'acme/app'],
])('the image of %s is called %s', (repository, name) => {
  const { project } = testStep({ host: null, checkout: { path: '', display: '' }, sha: null })
  const repositoryUrl = `https://github.com/${repository}`
  expect(imageName({ ...project, facts: { ...project.facts, repository, repositoryUrl } })).toBe(name)
})
