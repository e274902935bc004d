import { expect, it } from 'vitest'
import { onOneLine } from './onOneLine'

it('joins lines as cmd reads them, and keeps blocks', () => {
  expect(onOneLine('echo  a ')).toBe('echo  a ')
  expect(onOneLine('echo a\n')).toBe('echo a')
  expect(onOneLine('cd web\r\n\r\nrem builds it\nnpm ci ^\n --silent\n')).toBe('cd web& npm ci  --silent')
  expect(onOneLine('if exist a (\n  del a\n) else (\n  echo "no a"\n)')).toBe(
    'if exist a ( del a ) else ( echo "no a" )',
  )
  expect(() => onOneLine('python -c "import os\nprint(1)"')).toThrow('引号里不能换行')
  expect(onOneLine('set NODE_ENV=test\nnpm test')).toBe('set NODE_ENV=test& npm test')
  expect(() => onOneLine('set "OUT=dist"\nrd /s /q %out%')).toThrow('刚设置的变量 out')
})
