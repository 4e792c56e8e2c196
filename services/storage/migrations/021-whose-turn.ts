// While a run waits for a person it goes on being "running". What it waits for says whose turn it is, to everybody.

import type { Migration } from '../records'

export const whoseTurn: Migration = {
  number: 21,
  name: 'what a run waits for',
  async up({ schema }) {
    await schema.alterTable('runs').addColumn('waits_for', 'text').execute()
  },
}
