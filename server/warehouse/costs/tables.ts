/** The tables of what goods in stock have cost, and of the invoices that have told it. */
import { madeIn } from '../../base/made-in'

export const valueTables = [
  ...madeIn(
    5,
    // `last` is what one had cost when the last of them left, in cents. Goods that come back are worth that.
    `create table stock_values (
    company bigint not null, sku text not null, qty double precision not null, cents bigint not null,
    unpriced double precision not null, last double precision not null default 0, primary key (company, sku))`,
    `create table stock_unbooked (
    company bigint not null, month text not null, cause text not null, cents bigint not null,
    primary key (company, month, cause))`,
    `create table stock_settled (
    company bigint not null, settlement bigint not null, month text not null, cause text not null,
    cents bigint not null, primary key (company, settlement, month, cause))`,
  ),
  `alter table stock_values add column made double precision not null default 0`,
  // What the work on one has cost, in yuan; later that on all of them, in cents. The value holds none.
  `alter table stock_values add column work double precision not null default 0`,
  `update stock_values set work = round(work * (qty - made) * 100);
  alter table stock_values drop column made`,
]

export const invoicedTables = [
  ...madeIn(
    4,
    `create table stock_corrected (
      company bigint not null, id bigint not null, voucher bigint not null, vid text not null, sku text not null,
      place text not null, bought double precision not null, cents bigint not null, drawn text not null default '',
      primary key (company, id));
    create index stock_corrected_by_voucher on stock_corrected (company, voucher)`,
    `create index stock_corrected_by_goods on stock_corrected (company, place, sku, vid)`,
    `create table stock_uninvoiced (
      company bigint not null, vid text not null, sku text not null, place text not null,
      drawn text not null default '', cents double precision not null, primary key (company, sku, place, vid, drawn));
    create index stock_uninvoiced_by_supplier on stock_uninvoiced (company, vid);
    create index stock_uninvoiced_by_place on stock_uninvoiced (company, place)`,
  ),
  // What papers have moved of the stock's value, by which price, and who bears that. `owed` is what of a purchase's price has no
  // invoice yet, in cents, and `stock_invoiced` what the vouchers of the others have changed in their cost. `stock_line_uses` holds
  // what no paper tells, but a report. Older versions had spread each invoice over all that its seller had delivered: what is open is
  // taken to be the newest.
  `alter table stock_docs add column owed bigint not null default 0;
  alter table stock_docs add column moved double precision not null default 0;
  alter table stock_docs add column priced text not null default '';
  alter table stock_docs add column reason text not null default '';
  alter table stock_docs add column order_no text not null default '';
  alter table stock_docs add column record text not null default '';
  create table stock_invoiced (
    company bigint not null, id bigint not null, voucher bigint not null, doc bigint not null, vid text not null,
    sku text not null, bought bigint not null, cents bigint not null, primary key (company, id));
  create index stock_invoiced_by_voucher on stock_invoiced (company, voucher);
  create index stock_invoiced_by_doc on stock_invoiced (company, doc);
  create table stock_line_uses (
    company bigint not null, id bigint not null, no text not null, sku text not null, at text not null,
    reason text not null, order_no text not null, record text not null, moved double precision not null,
    cost double precision not null, priced text not null, primary key (company, id));
  create index stock_line_uses_by_sku on stock_line_uses (company, sku, id);
  update stock_docs set
    moved = case when kind in ('入库', '盘盈') then qty when kind in ('出库', '盘亏') then -qty else 0 end,
    reason = case when vid <> '' then 'purchase' when kind in ('盘盈', '盘亏') then 'count'
      when undo like 'shipment %' or undo like 'delivery %' or undo like 'return %' then 'sale'
      when undo like 'pick %' or undo like 'request %' or undo like 'laid %' or undo like 'report %' then 'issue'
      when undo like 'assembled %' or undo like 'made %' or undo like 'finish %' then 'other' else 'hand' end,
    priced = case when vid <> '' or undo like 'return %' then 'own' else '' end
  where qty > 0 and (cost > 0 or (kind in ('入库', '盘盈') and exists (select 1 from stock_values as held
    where held.company = stock_docs.company and held.sku = stock_docs.sku and unpriced > 0)));
  update stock_docs set priced = 'master' where moved > 0 and reason in ('hand', 'count') and not exists (
    select 1 from stock_docs as earlier where earlier.company = stock_docs.company and earlier.sku = stock_docs.sku
      and earlier.id < stock_docs.id and earlier.cost > 0);
  alter table stock_values drop column unpriced;
  update stock_docs set owed = case when held - newer >= price then price else held - newer end
  from (
    select company, id, price, round(coalesce(sum(price) over (
        partition by company, vid order by id desc rows between unbounded preceding and 1 preceding), 0)) as newer,
      round((select sum(cents) from stock_uninvoiced as own
        where own.company = bought.company and (own.vid = bought.vid or (own.vid = '' and exists (
          select 1 from stock_docs as other where other.company = own.company and other.sku = own.sku
            and other.vid = bought.vid and other.moved > 0))))) as held
    from (select company, id, vid, round(cost * 100) as price from stock_docs where vid <> '' and moved > 0) as bought
  ) as purchase
  where purchase.company = stock_docs.company and purchase.id = stock_docs.id and held > newer;
  create index stock_docs_owed on stock_docs (company, id) where owed <> 0;
  insert into stock_invoiced (company, id, voucher, doc, vid, sku, bought, cents)
    select company, id, voucher, case when place = 'awaited' then 0 else coalesce((
        select max(id) from stock_docs as paper where paper.company = old.company and paper.sku = old.sku
          and paper.vid = old.vid and moved > 0 and paper.id < old.id), 0) end, vid, sku, round(bought), cents
    from stock_corrected as old where sku <> '';
  drop table stock_uninvoiced;
  drop table stock_corrected`,
  `alter table stock_docs add column share double precision not null default 0;
  create index stock_docs_returned on stock_docs (company, order_no) where share <> 0`,
  `alter table stock_invoiced add column told integer not null default 0`,
  // Until this step, it said only whether the invoice has another price than the order.
  `alter table stock_invoiced drop column told;
  alter table stock_invoiced add column told bigint not null default 0`,
  // Older purchases name their order only in words.
  `update stock_docs set record = replace(replace(rel, ' 质检合格入库', ''), ' 验收入库', '')
    where record = '' and vid <> '' and (rel like 'PO-% 质检合格入库' or rel like 'PO-% 验收入库')`,
  // So much more than by their order is owed for them.
  `alter table stock_invoiced add column more bigint not null default 0;
  create index stock_docs_by_purchase on stock_docs (company, record) where reason = 'purchase'`,
  // Since then, a row tells of each movement, also where no paper does. `booking` is one call of `bookStock`, by that `road`.
  `alter table stock_docs add column booking bigint not null default 0;
  alter table stock_docs add column road text not null default '';
  alter table stock_docs add column serves text not null default '';
  alter table stock_docs add column served text not null default '';
  alter table stock_docs add column party text not null default '';
  create index stock_docs_lately on stock_docs (company, wh, mat, booking, road, user_id);
  insert into stock_docs (company, id, no, kind, mat, sku, qty, unit, loc, wh, handler, user_id, rel, at, st, demo,
      reason, order_no, record, moved, cost, priced)
    select company, id, no, case when moved > 0 then '移入' else '移出' end, '', sku, abs(moved), '', '', '', '', 0, '', at, '', 0,
      reason, order_no, record, moved, cost, priced from stock_line_uses;
  drop table stock_line_uses`,
  `alter table stock_invoiced add column seller text not null default '';
  create index stock_invoiced_by_seller on stock_invoiced (company, vid, seller, id) where seller <> ''`,
  `drop index stock_docs_returned;
  alter table stock_docs drop column share;
  create index stock_docs_by_work on stock_docs (company, record) where reason in ('issue', 'line', 'made');
  create index stock_docs_by_order on stock_docs (company, order_no) where order_no <> ''`,
  // What the work on the goods has cost, in yuan, beside their material.
  `alter table stock_docs add column work double precision not null default 0`,
]
