/** 固定资产: the register, its editor, and the month's depreciation. */
import { BOOKKEEPING } from '../../../api/finance/duties'
import type { DataOf } from '../../../api/contract'
import type { Asset } from '../../../api/finance/ledger/assets'
import { straightLine } from '../../../api/finance/ledger/depreciation'
import { SUBJECTS } from '../../../api/finance/ledger/subjects'
import { yuan } from '../../../api/money'
import { actions, adding, button, ways, callout, empty, facts, dotted, toast } from '../../kit/page'
import { asOptions } from '../../kit/choices'
import { ask, sheet } from '../../kit/dialogs'
import { fmt, kpi, kpis, progress, tag, row, rows } from '../../kit/records'
import { field, form } from '../../kit/form'
import { worded } from '../../shell/words/industry-words'
import { may } from '../../shell/session/user'
import { loaded, saved, service, together } from '../../shell/requests/service'
import { apiGet, apiPost } from '../../shell/requests/rest'
import { depreciate } from './depreciation'
import { backToHub, bookPeriod, headLine } from './book-period'

/**
 * Shows the asset register with its totals and leads to the detail sheet, the editor and the
 * depreciation run. The assets, the categories and the period's depreciation are loaded together,
 * and the categories travel on to the editor through the `edit` closure. A row opens the detail
 * sheet, which closes itself before it hands its asset to that closure. What depends on a month
 * takes it from `bookPeriod`, and the changing buttons show only with the bookkeeping right.
 */
export function vFinAssets() {
  return service({
    head: { back: backToHub(), title: '🏢 固定资产', sub: '台账 · 折旧 · 盘点' },
    load: () =>
      together(
        apiGet('/fin/asset/list'),
        apiGet('/fin/asset/cats'),
        apiGet(`/fin/asset/dep?period=${bookPeriod()}`),
      ),
    content([{ list, sum }, choices, booked]) {
      // Depreciation is due when the assets have a monthly amount and the period has no entry yet.
      // Only then is the run's button the main one, so it loses its emphasis once the month is
      // booked.
      const isDue = sum.monthly > 0 && !booked.list.length
      // Called without an asset, this opens an empty editor for a new one.
      const edit = (asset?: Asset) => editAsset(asset, choices)
      return [
        kpis(
          kpi('资产总数', sum.count, '', '台 / 项'),
          kpi('原值合计', yuan(sum.origin), '', '购置成本'),
          kpi('净值', yuan(sum.net), '', '账面价值', 'ok'),
          kpi('月折旧', yuan(sum.monthly), '', `已计提 ${yuan(sum.acc)}`, 'wn'),
        ),
        may(BOOKKEEPING) && [
          adding('+ 新增资产', () => edit()),
          ways(
            button('计提折旧', () => depreciate(), isDue ? 'main' : ''),
            button('导入设备', () => importMachines()),
          ),
        ],
        list.length
          ? rows(list, (asset) => assetRow(asset, () => openAsset(asset, edit)))
          : empty(
              '还没有资产',
              may(BOOKKEEPING) && headLine('点「新增资产」建台账，每台设备、每张办公桌都编号管起来'),
              '🏢',
            ),
      ]
    },
  })
}

function assetRow(asset: Asset, open: () => unknown) {
  const { origin_value, acc_dep, net_value, monthly, dep_pct } = asset
  return row({
    title: asset.name,
    mark: [tag(asset.code, 'blue'), tag('在用', 'green')],
    text: [
      dotted(asset.cat_name, asset.use_dept, asset.keeper),
      `原值 ${fmt(origin_value)}　累计 ${fmt(acc_dep)}　净值 ${fmt(net_value)}　月折 ${fmt(monthly)}`,
      progress(dep_pct),
      `已折旧 ${dep_pct}%（${asset.dep_years} 年期，残值率 ${asset.salvage_rate}%）`,
    ],
    open,
  })
}

/**
 * The number of months comes from `straightLine`, as in the editor's preview, so both sheets
 * agree. The subject code must be one that `SUBJECTS` holds, since its name is read straight from
 * there.
 */
function openAsset(asset: Asset, edit: (asset: Asset) => unknown) {
  const { origin_value, dep_years, salvage_rate, subject_code, acc_dep, opening_dep } = asset
  sheet(
    asset.name,
    (box) => [
      headLine(asset.code, dotted(asset.cat_name, asset.spec)),
      facts(
        ['原值', yuan(origin_value)],
        ['累计折旧', [yuan(acc_dep), opening_dep ? `（其中建账前 ${yuan(opening_dep)}）` : '']],
        ['净值', yuan(asset.net_value)],
        ['月折旧', yuan(asset.monthly)],
        ['购置日期', asset.buy_date],
        ['使用部门', asset.use_dept],
        ['存放位置', asset.location],
        ['责任人', asset.keeper],
        ['折旧方法', '直线法（平均年限法）'],
        ['折旧年限', `${dep_years} 年（${straightLine(origin_value, dep_years, salvage_rate).months} 个月）`],
        ['残值率', `${salvage_rate}%`],
        ['已折旧比例', `${asset.dep_pct}%`],
        ['计提科目', `${subject_code} ${SUBJECTS.get(subject_code)!.name}`],
      ),
      actions(
        may(BOOKKEEPING) && button('编辑', () => (box.close(), edit(asset))),
        button('折旧明细', () => tellDepreciation(asset)),
      ),
    ],
    { id: 'faDetail' },
  )
}

function editAsset(asset: Asset | undefined, { cats, depts, people }: DataOf<'GET /fin/asset/cats'>) {
  const choices = Object.entries(cats).map(
    ([key, { name, years }]) => [key, `${name}（${years} 年）`] as const,
  )
  // The category whose defaults the form has taken over. It starts as the asset's own, so opening
  // an existing asset doesn't replace its saved term and rate. A new asset starts with the first
  // category, so there has to be at least one.
  let picked = asset?.cat ?? choices[0]![0]
  const editor = form(
    {
      name: field.text('资产名称', {
        value: asset?.name,
        required: '请填资产名称',
        hint: worded('如：一号胶印机 / 办公桌（二楼）'),
      }),
      cat: field.select('资产类别', choices, { value: picked, none: false }),
      spec: field.text('规格型号', { value: asset?.spec, hint: '选填' }),
      origin_value: field.amount('原值（元）', {
        value: asset?.origin_value || undefined,
        required: true,
        hint: '0.00',
      }),
      buy_date: field.date('购置日期', { value: asset?.buy_date }),
      use_dept: field.text('使用部门', {
        value: asset?.use_dept,
        hint: worded('如：印刷车间'),
        suggest: asOptions(depts),
      }),
      location: field.text('存放位置', { value: asset?.location, hint: '如：二楼财务室' }),
      keeper: field.text('责任人', {
        value: asset?.keeper,
        hint: '谁在用就写谁',
        suggest: asOptions(people),
      }),
      dep_years: field.number('折旧年限（年）', { value: asset?.dep_years, hint: '自动' }),
      salvage_rate: field.number('残值率（%）', { value: asset?.salvage_rate ?? 5 }),
    },
    // Another category brings its salvage rate, and its term unless one has been typed.
    ({ cat = picked, dep_years }) => {
      // A change in another field leaves the category as it was and ends here. Otherwise each
      // keystroke would put the category's salvage rate back over a typed one.
      if (cat === picked) return
      // `picked` moves on in the same step, so the next change is compared with the new category.
      const { years, salvage } = cats[(picked = cat)]!
      editor.set({ dep_years: dep_years ?? years, salvage_rate: salvage })
    },
  )

  // A field left empty is undefined in the draft, and the request gets a value in its place: 0 for
  // the original value and the salvage rate, an empty text for the term. So a missing term is sent
  // differently from a typed 0.
  function fields(draft: typeof editor.draft) {
    const { cat = '', origin_value = 0, dep_years = '', salvage_rate = 0, ...texts } = draft
    return { ...texts, cat, origin_value, dep_years, salvage_rate }
  }

  const save = () =>
    saved(apiPost('/fin/asset/save', editor.body(asset && { id: asset.id }, fields)), {
      // Saving can also correct depreciation that is already booked. The message mentions it only
      // when there was some: a `corrected` of 3 adds the half sentence about 3 months, 0 adds
      // nothing.
      done: ({ code, corrected }) => `已保存 ${code}${corrected ? `，并更正了 ${corrected} 个月的折旧` : ''}`,
    })

  async function remove({ id, acc_dep, origin_value }: Asset) {
    // Deleting the record doesn't take its amounts off the books, and the question says so
    // beforehand. With accumulated depreciation it names both amounts that stay; without any it
    // speaks only of a purchase that may have been booked.
    const left = acc_dep
      ? `1602 累计折旧中的 ${yuan(acc_dep)} 和 1601 固定资产中的 ${yuan(origin_value)} 仍留在账上，请到「数据体检」补记清理凭证。\n`
      : '购入已经记账的，请到「数据体检」补记清理凭证。\n'
    if (await ask(`${left}删除后不可恢复，确定？`))
      await saved(apiPost('/fin/asset/del', { id }), { done: '已删除' })
  }

  // The cancel button reads `box` only when tapped, and by then it has been assigned.
  const box = editor.sheet(asset ? `编辑资产 ${asset.code}` : '新增资产', '保存', save, {
    id: 'faEdit',
    // Worked out again from the draft, so the preview follows the typing before anything is saved.
    live: (draft) => callout(previewDepreciation(draft.origin_value, draft.dep_years, draft.salvage_rate)),
    beside: [asset && button('删除资产', () => remove(asset), 'danger'), button('取消', () => box.close())],
  })
}

/**
 * Without a cost or a term there is nothing to spread, so a prompt stands in for the figures. By
 * the straight-line method, 12000 over 10 years with 5% salvage leaves a residual of 600, and the
 * other 11400 over 120 months make 95 a month.
 */
function previewDepreciation(cost = 0, years = 0, salvage = 0) {
  if (!cost || !years) return '填原值后自动算月折旧'
  const { residual, base, monthly, months } = straightLine(cost, years, salvage)
  return [
    `预计残值 ${yuan(residual)} · 应计折旧总额 ${yuan(base)}`,
    `每月折旧 ${yuan(monthly)} · 共 ${months} 个月`,
    '直线法（平均年限法），购入的下月起按月计提',
  ].join('\n')
}

async function tellDepreciation({ id }: Asset) {
  const data = await loaded(apiGet(`/fin/asset/dep?period=${bookPeriod()}`))
  if (!data) return
  // The reply lists the entries of the whole period, so this asset's own has to be found by its
  // id. A missing one speaks only for this asset: others may have been depreciated in the same
  // month.
  const entry = data.list.find(({ asset_id }) => asset_id === id)
  if (!entry) return toast('本期尚未计提折旧', false)
  toast(`本期折旧 ¥${entry.amount.toFixed(2)}，累计 ¥${entry.acc_after.toFixed(2)}`)
}

async function importMachines() {
  if (!(await ask('从产线台账导入设备？\n导入后需补充原值与购置日期。'))) return
  // An import of 0 machines is still a success. The message then adds that the production line has
  // no new ones and points to entering other equipment by hand.
  await saved(apiPost('/fin/asset/import-equip'), {
    done: ({ imported }) =>
      `导入 ${imported} 台设备${imported ? '' : '：产线上没有新设备，其他设备请点「新增资产」'}`,
  })
}
