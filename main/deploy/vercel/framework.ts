// Finds out which of Vercel's presets a product is built with.

import { fieldsOf, objectIn } from '../../../common/json'

/**
 * Vercel's preset by the package that a product uses. The first one in this list counts: most frameworks use others further down.
 */
const PRESETS: [name: string, preset: string][] = [
  ['next', 'nextjs'],
  ['nuxt', 'nuxtjs'],
  ['@sveltejs/kit', 'sveltekit'],
  ['astro', 'astro'],
  ['@remix-run/react', 'remix'],
  ['@remix-run/node', 'remix'],
  ['@react-router/dev', 'react-router'],
  ['gatsby', 'gatsby'],
  ['@angular/core', 'angular'],
  ['react-scripts', 'create-react-app'],
  ['@nestjs/core', 'nestjs'],
  ['hono', 'hono'],
  ['fastify', 'fastify'],
  ['express', 'express'],
  ['vite', 'vite'],
]

/** The preset for a package.json. Null: none of the packages is in it, and Vercel finds out by itself. */
export function detectFramework(packageJson: string): string | null {
  const { dependencies, devDependencies } = objectIn(packageJson) ?? {}
  const used = { ...fieldsOf(devDependencies), ...fieldsOf(dependencies) }
  return PRESETS.find(([name]) => Object.hasOwn(used, name))?.[1] ?? null
}
