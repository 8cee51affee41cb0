/*
 * Checks which characters `nameFault` lets through and which it refuses.
 */
import { expect, test } from 'vitest'
import { nameFault } from './names'

test.each(['王五', ' 王五\n', '阿依古丽·买买提', 'Ann Lee', '𠮷田', '岚峪（总经理）', '王\ue863'])(
  '%j is a name',
  (name) => expect(nameFault(name)).toBeUndefined(),
)

// A lone surrogate such as 0xd800 is refused, while the pair in 𠮷 counts as one character.
test.each([0, 0x0a, 0x7f, 0xad, 0x200b, 0x202e, 0x2028, 0x2800, 0x3164, 0xd800, 0xfe0f, 0xfeff, 0xe0041])(
  'character %i is refused in a name',
  (code) => expect(nameFault(`王${String.fromCodePoint(code)}五`)).toBe('姓名不能包含控制字符或不可见字符'),
)
