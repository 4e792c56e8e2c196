/** A framed table with ruled rows. */
import type { ComponentProps } from 'react'
import { cx } from '../cx'
import styles from './table.module.css'

/**
 * className is taken out of the rest, so that the spread can't replace the table's own class and
 * the two are joined instead.
 */
export function Table({ className, ...rest }: ComponentProps<'table'>) {
  return <table className={cx(styles.table, className)} {...rest} />
}

export function THead(props: ComponentProps<'thead'>) {
  return <thead {...props} />
}

export function TBody(props: ComponentProps<'tbody'>) {
  return <tbody {...props} />
}

/**
 * Left out, selected puts no aria-selected on the row; false is written out as "false". The rest
 * is spread last, so an aria-selected passed directly wins over the one derived here.
 */
export function TR({ selected, className, ...rest }: ComponentProps<'tr'> & { selected?: boolean }) {
  return (
    <tr
      aria-selected={selected}
      className={cx(styles.row, selected && styles.selected, className)}
      {...rest}
    />
  )
}

export function TH({ className, ...rest }: ComponentProps<'th'>) {
  // The scope stands before the spread, so a heading that names a row can pass scope="row".
  return <th scope="col" className={cx(styles.head, className)} {...rest} />
}

export function TD({ className, ...rest }: ComponentProps<'td'>) {
  return <td className={cx(styles.cell, className)} {...rest} />
}
