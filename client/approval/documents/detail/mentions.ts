/** Choosing colleagues to mention in an opinion. */
import type { Candidate } from '../../../../api/approval/candidates'
import { actionBar, button } from '../../../kit/page'
import { search } from '../../../kit/choices'
import { say, sheet } from '../../../kit/dialogs'
import { face } from '../../../kit/face'
import { row, rows } from '../../../kit/records'
import { asDrawn } from '../../../shell/words/demo-words'

/** Answers the chosen people in the list's order; none when the sheet was only closed. */
export function openMention(people: Candidate[]): Promise<Candidate[]> {
  // The promise is settled in `closed` alone, so cancelling, confirming and closing the sheet in
  // another way all end there. Only confirmChoice fills `chosen`; the other ways answer the empty
  // list.
  return new Promise((done) => {
    const marked = new Set<Candidate>()
    let query = ''
    let chosen: Candidate[] = []
    const found = () =>
      people.filter(({ name, dept }) => [name, dept].some((text) => asDrawn(text).includes(query.trim())))
    const person = (each: Candidate) =>
      row({
        icon: face(undefined, each.name),
        title: each.name,
        text: [each.dept, each.pos].filter(Boolean).join(' ｜ '),
        ticked: marked.has(each),
        open() {
          // Set.delete answers whether the person was marked, so one line both unmarks and,
          // failing that, marks.
          if (!marked.delete(each)) marked.add(each)
          box.redraw()
        },
      })
    function searchPeople(text: string) {
      query = text
      // A new search drops the marks. confirmChoice goes through all people, not just those found,
      // so a mark left on a hidden row would mention somebody the user no longer sees.
      marked.clear()
      box.redraw()
    }
    function confirmChoice() {
      chosen = people.filter((each) => marked.has(each))
      return chosen.length ? box.close() : say('请选择要@的人')
    }
    const box = sheet(
      '@ 提醒谁',
      ({ close }) => [
        search(query, '搜索姓名 / 部门', searchPeople),
        rows(found(), person, '未找到人员'),
        actionBar(button('取消', close), button('确定@', confirmChoice, 'main')),
      ],
      { closed: () => done(chosen) },
    )
  })
}
