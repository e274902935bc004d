/*
 * Describes clients of databases by what matters before a call: whether it executes statements,
 * whether it loses data in a database, and which password file it reads. The clients of PostgreSQL
 * share one need, as do those of MySQL. Some clients can also pass a command to the shell, which a
 * function below takes out of the arguments.
 */
import { noFiles } from './FileRule'
import type { GivenCommand, Need, Program } from './Program'

/**
 * Has no `calls` pattern, so each call of a program with this need counts as reading the file.
 */
const postgres: readonly Need[] = [{ use: 'reads', what: 'PostgreSQL 密码', places: '.pgpass' }]
const mysql: readonly Need[] = [{ use: 'reads', what: 'MySQL 密码', places: '.my.cnf' }]

/** Clients of database servers, and programs that set up databases. */
export const databases: readonly Program[] = [
  {
    names: 'psql',
    runs: { statements: true, commands: shellEscapes },
    changes: { files: noFiles },
    needs: postgres,
  },
  { names: 'pg_dump', changes: { files: noFiles }, needs: postgres },
  { names: 'pg_dumpall createdb pgcli', needs: postgres },
  {
    names: 'pg_restore',
    runs: { statements: true },
    changes: { lasting: { database: '--clean|-c' } },
    needs: postgres,
  },
  { names: 'dropdb dropuser', changes: { lasting: { database: '' } }, needs: postgres },
  {
    names: 'mysql',
    runs: { statements: true, commands: shellEscapes },
    changes: { files: noFiles },
    needs: mysql,
  },
  { names: 'mysqldump', changes: { files: noFiles }, needs: mysql },
  { names: 'mysqladmin', changes: { lasting: { database: 'drop' } }, needs: mysql },
  { names: 'mariadb', runs: { statements: true }, needs: mysql },
  { names: 'mariadb-dump mycli', needs: mysql },
  {
    names: 'redis-cli',
    runs: { statements: true },
    changes: { files: noFiles, lasting: { database: 'flushall|flushdb|del|unlink|shutdown' } },
  },
  {
    names: 'mongo mongosh',
    runs: { statements: true },
    changes: { lasting: { database: '*dropdatabase*|*.drop(*|*deletemany(*|*remove(*' } },
  },
  { names: 'sqlcmd mssql cqlsh clickhouse-client', runs: { statements: true } },
  { names: 'prisma', changes: { lasting: { database: 'reset|--force-reset|--accept-data-loss' } } },
  { names: 'alembic', changes: { lasting: { database: 'downgrade base' } } },
  { names: 'influx', changes: { lasting: { database: 'delete' } } },
]

/** Returns the commands that a client passes to the shell, as in `psql -c '\! rm a'`. */
function shellEscapes(words: readonly string[]): GivenCommand[] {
  return words.flatMap((word) => {
    // The escape must open the argument. `[^]` also matches line breaks, so a command of several
    // lines is kept whole: `:!ls` gives `ls`, and `shell rm a` gives `rm a`.
    const text = /^:?(?:\\?!|shell |\.shell |\.system )([^]*)$/.exec(word)?.[1]
    // A bare `\!` still yields an entry, with an empty text, because only arguments without an
    // escape give undefined.
    return text === undefined ? [] : { text, isHidden: true }
  })
}
