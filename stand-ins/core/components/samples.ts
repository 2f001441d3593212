/** A component of each kind, as a model would write it about one small journey. */
import type { JsonRecord } from '../../../shared/reading/read.ts';

type Say = (en: string, zh: string) => string;

export interface Sample {
  /** The kind of the component, where its sample has another name. */
  kind?: string;
  /** What the reply says before it. */
  text: string;
  title: string;
  fallbackText: string;
  spec: JsonRecord;
  dataRef?: JsonRecord;
  /** Beside the follow-ups below, in their order. */
  followups?: { label: string; template: string }[];
  /** The elements that the stream brings one by one. */
  pieces?: { path: string; values: unknown[]; group?: JsonRecord }[];
}

const DAYS = 14;

function table(say: Say): Sample {
  const columns = [
    { key: 'day', label: say('Day', '日期'), type: 'date', width: 'narrow' },
    { key: 'place', label: say('Place', '地点'), type: 'text' },
    { key: 'km', label: say('Distance', '距离'), type: 'number', format: 'fixed:1' },
    { key: 'cost', label: say('Cost', '费用'), type: 'currency', format: 'currency:EUR' },
    {
      key: 'left',
      label: say('Against the plan', '与计划相比'),
      type: 'percent',
      format: 'percent',
      semantic: 'change',
    },
  ];
  const places = [say('Porto', '波尔图'), say('Coimbra', '科英布拉'), say('Lisbon', '里斯本'), say('Évora', '埃武拉')];
  const rows = Array.from({ length: DAYS + 6 }, (_, at) => ({
    day: `2026-05-${String(at + 1).padStart(2, '0')}`,
    place: places[Math.floor(at / 5) % places.length]!,
    km: ((at * 37) % 90) + 0.5,
    cost: 60 + ((at * 23) % 70),
    left: (((at * 7) % 11) - 5) / 100,
  }));
  return {
    text: say('This is what each day costs:', '每天的花费如下：'),
    title: say('Days and costs', '日程与费用'),
    fallbackText: say('Twenty days, from 60 to 130 euros each.', '共二十天，每天 60 到 130 欧元。'),
    spec: { kind: 'table', columns, rows },
    pieces: [
      { path: 'columns', values: [columns] },
      { path: 'rows', values: rows },
    ],
  };
}

function chart(say: Say): Sample {
  const [train, bus] = [say('Train', '火车'), say('Bus', '大巴')];
  const values = Array.from({ length: DAYS * 2 }, (_, at) => ({
    day: Math.floor(at / 2) + 1,
    by: at % 2 === 0 ? train : bus,
    km: ((at * 41) % 97) + 10,
  }));
  return {
    text: say('You travel most in the first week:', '第一周的路程最多：'),
    title: say('Kilometres a day', '每天的公里数'),
    fallbackText: say('Between 10 and 107 kilometres a day.', '每天 10 到 107 公里。'),
    spec: {
      kind: 'chart',
      vegaLite: {
        data: { values },
        mark: 'bar',
        encoding: {
          x: { field: 'day', type: 'ordinal', title: say('Day', '第几天'), axis: { labelAngle: 0 } },
          y: { field: 'km', type: 'quantitative', title: say('km', '公里') },
          color: { field: 'by', type: 'nominal', title: null },
        },
      },
    },
  };
}

function calc(say: Say): Sample {
  return {
    text: say('Try what the journey costs for your group:', '试算一下你们一行人的费用：'),
    title: say('What it costs', '费用计算'),
    fallbackText: say('About 1,260 euros for two people and seven days.', '两人七天约 1260 欧元。'),
    spec: {
      kind: 'calc',
      inputs: [
        { id: 'people', label: say('People', '人数'), kind: 'stepper', default: 2, min: 1, max: 12, step: 1 },
        { id: 'days', label: say('Days', '天数'), kind: 'slider', default: 7, min: 1, max: 21, step: 1 },
        {
          id: 'hotel',
          label: say('A night costs', '每晚住宿'),
          kind: 'select',
          default: 70,
          options: [
            { value: 45, label: say('Hostel, 45 €', '青年旅舍，45 €') },
            { value: 70, label: say('Guest house, 70 €', '民宿，70 €') },
            { value: 140, label: say('Hotel, 140 €', '酒店，140 €') },
          ],
        },
        { id: 'pocket', label: say('A day for food', '每天餐饮'), kind: 'number', default: 30, min: 0, unit: '€' },
        { id: 'car', label: say('With a car', '租车'), kind: 'toggle', default: 0 },
      ],
      derived: [
        {
          id: 'total',
          label: say('Altogether', '合计'),
          expr: 'people * days * (hotel / 2 + pocket) + if(car, days * 40, 0)',
          format: 'currency:EUR',
        },
        { id: 'each', label: say('For each', '每人'), expr: 'total / people', format: 'currency:EUR' },
      ],
      rows: [
        { week: say('May', '五月'), factor: 1 },
        { week: say('August', '八月'), factor: 1.35 },
      ],
      outputs: [
        {
          kind: 'table',
          title: say('By season', '按季节'),
          columns: [
            { key: 'when', label: say('When', '时间'), field: 'week' },
            { key: 'sum', label: say('Altogether', '合计'), expr: 'total * row.factor', format: 'currency:EUR' },
          ],
        },
      ],
      copy: {
        label: say('Copy the costs', '复制费用'),
        template: say('{people} people, {days} days: {total}', '{people} 人 {days} 天：{total}'),
      },
      followupActionIndex: 0,
    },
    followups: [
      {
        label: say('Plan it like this', '就按这个计划'),
        template: say(
          'Plan it for {people} people and {days} days, for {total} at most.',
          '请按 {people} 人、{days} 天、最多 {total} 来计划。',
        ),
      },
    ],
  };
}

function checklist(say: Say): Sample {
  const groups = [
    {
      id: 'before',
      label: say('Before you go', '出发之前'),
      timeLabel: say('this week', '本周'),
      items: [
        {
          id: 'passport',
          text: say('Check the passport', '检查护照'),
          note: say('It has to be valid until October.', '有效期须到十月。'),
        },
        { id: 'tickets', text: say('Buy the train tickets', '购买火车票'), timeLabel: say('10 min', '10 分钟') },
        { id: 'cat', text: say('Ask somebody to feed the cat', '请人喂猫') },
      ],
    },
    {
      id: 'pack',
      label: say('Pack', '打包'),
      items: [
        { id: 'charger', text: say('Charger', '充电器') },
        { id: 'shoes', text: say('Shoes for walking', '徒步鞋') },
      ],
    },
  ];
  return {
    text: say('Don’t forget:', '别忘了：'),
    title: say('To do', '待办'),
    fallbackText: say('Passport, tickets, cat; charger, shoes.', '护照、车票、猫；充电器、鞋。'),
    spec: { kind: 'checklist', groups, progress: 'count', persist: true },
    pieces: groups.map(({ items, ...group }, index) => ({
      path: 'groups.items',
      values: items,
      group: { index, ...group },
    })),
  };
}

function timeline(say: Say): Sample {
  const items = [
    {
      id: 'go',
      at: '2026-05-01T08:30',
      title: say('Fly to Porto', '飞往波尔图'),
      detail: say('Terminal 1, two hours before.', '1 号航站楼，提前两小时到。'),
    },
    { id: 'coimbra', at: '2026-05-05', title: say('Train to Coimbra', '乘火车去科英布拉') },
    {
      id: 'lisbon',
      at: '2026-05-08',
      slot: say('in the evening', '晚上'),
      title: say('Arrive in Lisbon', '到达里斯本'),
    },
    { id: 'home', day: 14, title: say('Fly home', '返程') },
  ];
  return {
    text: say('So the days go by:', '行程安排：'),
    title: say('The journey', '行程'),
    fallbackText: say('Porto, Coimbra, Lisbon, home.', '波尔图、科英布拉、里斯本、返程。'),
    spec: { kind: 'timeline', items },
    pieces: [{ path: 'items', values: items }],
  };
}

function compare(say: Say): Sample {
  return {
    text: say('Train and bus side by side:', '火车与大巴对比：'),
    title: say('How to travel', '出行方式'),
    fallbackText: say('The train is faster, the bus cheaper.', '火车更快，大巴更便宜。'),
    spec: {
      kind: 'compare',
      subjects: [
        { id: 'train', label: say('Train', '火车') },
        { id: 'bus', label: say('Bus', '大巴') },
        { id: 'car', label: say('Car', '自驾') },
      ],
      rows: [
        {
          key: 'price',
          label: say('Price', '价格'),
          values: { train: 24.5, bus: 11, car: 52 },
          format: 'currency:EUR',
          highlight: 'bus',
        },
        {
          key: 'time',
          label: say('Takes', '用时'),
          values: { train: '2 h 50', bus: '3 h 30', car: '3 h' },
          highlight: 'train',
        },
        { key: 'bike', label: say('Takes a bicycle', '可带自行车'), values: { train: true, bus: false } },
      ],
    },
  };
}

function steps(say: Say): Sample {
  return {
    text: say('This is how you get the ticket:', '买票的步骤：'),
    title: say('Buy a ticket', '买票'),
    fallbackText: say('Choose the train, enter your name, pay.', '选择车次、填写姓名、付款。'),
    spec: {
      kind: 'steps',
      mode: 'sequential',
      persist: true,
      items: [
        {
          id: 'choose',
          title: say('Choose the train', '选择车次'),
          body: say('Take one **before 9 o’clock**: they cost half.', '选择 **9 点前**的车次，只要半价。'),
        },
        {
          id: 'name',
          title: say('Enter your name', '填写姓名'),
          body: say('As it stands in the passport.', '与护照一致。'),
          embed: {
            kind: 'checklist',
            progress: 'none',
            persist: false,
            groups: [
              {
                id: 'have',
                label: say('You need', '需要'),
                items: [
                  { id: 'pass', text: say('Passport', '护照') },
                  { id: 'card', text: say('Card', '银行卡') },
                ],
              },
            ],
          },
        },
        { id: 'pay', title: say('Pay', '付款'), body: say('The ticket comes by mail.', '车票会发到邮箱。') },
      ],
    },
  };
}

function form(say: Say): Sample {
  return {
    text: say('Tell me what you like:', '告诉我你的喜好：'),
    title: say('Your wishes', '你的要求'),
    fallbackText: say('Write to me when you travel and what you like.', '请告诉我出行时间和喜好。'),
    spec: {
      kind: 'form',
      submitActionIndex: 0,
      schema: {
        type: 'object',
        required: ['city', 'nights'],
        properties: {
          city: { type: 'string', title: say('City', '城市'), maxLength: 60 },
          nights: { type: 'integer', title: say('Nights', '晚数'), minimum: 1, maximum: 30, default: 3 },
          food: {
            type: 'string',
            title: say('Food', '饮食'),
            enum: [say('Everything', '不限'), say('Vegetarian', '素食')],
          },
          quiet: { type: 'boolean', title: say('A quiet room', '安静的房间'), default: true },
        },
      },
    },
    followups: [
      {
        label: say('Look for a room', '找房间'),
        template: say(
          'Find a room in {city} for {nights} nights. Food: {food}. Quiet: {quiet}.',
          '请在{city}找 {nights} 晚的房间。饮食：{food}。安静：{quiet}。',
        ),
      },
    ],
  };
}

/** No action gives the words of its message. */
function survey(say: Say): Sample {
  return {
    kind: 'form',
    text: say('How was the journey?', '这次旅行怎么样？'),
    title: say('Your journey', '你的旅行'),
    fallbackText: say('Write to me how it was.', '请告诉我旅行的感受。'),
    spec: {
      kind: 'form',
      submitActionIndex: 0,
      schema: {
        type: 'object',
        title: say('How was it?', '感觉如何？'),
        required: ['best'],
        properties: {
          best: { type: 'string', title: say('What was best?', '最喜欢什么？') },
          stars: { type: 'integer', title: say('Stars', '评分'), enum: [1, 2, 3, 4, 5] },
          again: { type: 'boolean', title: say('Once more', '还想再去'), default: true },
        },
      },
    },
  };
}

function layout(say: Say): Sample {
  return {
    text: say('Two ideas:', '两个想法：'),
    title: say('Where to stay', '住在哪里'),
    fallbackText: say('In the old town, or by the sea.', '老城，或者海边。'),
    spec: {
      kind: 'layout',
      variant: 'columns',
      items: [
        {
          title: say('Old town', '老城'),
          badge: say('lively', '热闹'),
          tone: 'accent',
          body: say('Everything is *near*, and loud until late.', '什么都*很近*，但晚上很吵。'),
        },
        {
          title: say('By the sea', '海边'),
          badge: say('quiet', '安静'),
          body: say('Twenty minutes by tram.', '乘电车二十分钟。'),
        },
      ],
    },
  };
}

function group(say: Say): Sample {
  return {
    text: say('In short:', '简而言之：'),
    title: say('At a glance', '一览'),
    fallbackText: say('Fourteen days, three cities.', '十四天，三座城市。'),
    spec: {
      kind: 'group',
      layout: 'row',
      children: [
        {
          component: 'table',
          title: say('Nights', '住宿'),
          fallbackText: 'Porto 4',
          spec: {
            kind: 'table',
            columns: [
              { key: 'c', label: say('City', '城市'), type: 'text' },
              { key: 'n', label: say('Nights', '晚数'), type: 'number' },
            ],
            rows: [
              { c: say('Porto', '波尔图'), n: 4 },
              { c: say('Lisbon', '里斯本'), n: 6 },
            ],
          },
        },
        // Its spec doesn't read, so its text stands there.
        {
          component: 'chart',
          title: say('Weather', '天气'),
          fallbackText: say('Mostly sunny, 22 °C.', '多为晴天，22 °C。'),
          spec: { kind: 'chart', vegaLite: { data: { url: 'weather.csv' } } },
        },
      ],
    },
  };
}

const CITIES = [
  { id: 'porto', at: [-8.61, 41.15], en: 'Porto', zh: '波尔图' },
  { id: 'coimbra', at: [-8.43, 40.21], en: 'Coimbra', zh: '科英布拉' },
  { id: 'lisbon', at: [-9.14, 38.72], en: 'Lisbon', zh: '里斯本' },
];

/** Rows that components name and Core keeps, by their reference. */
export const DATASETS: ReadonlyMap<string, JsonRecord[]> = new Map(
  (['en', 'zh'] as const).map(language => [
    `visitors.${language}`,
    Array.from({ length: 300 }, (_, at) => ({
      day: new Date(Date.UTC(2025, 0, 1 + at)).toISOString().slice(0, 10),
      city: CITIES[at % CITIES.length]![language],
      visitors: 400 + ((at * 7_919) % 600) + at * 2,
    })),
  ]),
);
const visitors = (say: Say) => ({ kind: 'dataset', ref: `visitors.${say('en', 'zh')}` });

function ledger(say: Say): Sample {
  return {
    kind: 'table',
    text: say('So many people visited the cities:', '各城市的游客人数：'),
    title: say('Visitors a day', '每日游客'),
    fallbackText: say('Between 400 and 1,600 a day.', '每天 400 到 1600 人。'),
    dataRef: visitors(say),
    spec: {
      kind: 'table',
      columns: [
        { key: 'day', label: say('Day', '日期'), type: 'date' },
        { key: 'city', label: say('City', '城市'), type: 'text' },
        { key: 'visitors', label: say('Visitors', '游客'), type: 'integer' },
      ],
    },
  };
}

function trend(say: Say): Sample {
  return {
    kind: 'chart',
    text: say('And how they became more:', '人数的变化：'),
    title: say('Visitors over the year', '全年游客'),
    fallbackText: say('They became more from month to month.', '人数逐月增加。'),
    dataRef: visitors(say),
    spec: {
      kind: 'chart',
      vegaLite: {
        data: { name: 'dataRef' },
        mark: 'line',
        encoding: {
          x: { field: 'day', type: 'temporal', title: null },
          y: { field: 'visitors', type: 'quantitative', title: say('Visitors', '游客') },
          color: { field: 'city', type: 'nominal', title: null },
        },
      },
    },
  };
}

function map(say: Say): Sample {
  const places = CITIES.map(({ id, at, en, zh }) => ({
    type: 'Feature',
    id,
    geometry: { type: 'Point', coordinates: at },
    properties: { name: say(en, zh) },
  }));
  const way = { type: 'LineString', coordinates: CITIES.map(({ at }) => at) };
  return {
    text: say('The way on the map:', '地图上的路线：'),
    title: say('The way', '路线'),
    fallbackText: say('From Porto over Coimbra to Lisbon.', '从波尔图经科英布拉到里斯本。'),
    spec: {
      kind: 'map',
      geojson: {
        type: 'FeatureCollection',
        features: [...places, { type: 'Feature', geometry: way, properties: null }],
      },
      style: { fill: 'accent', stroke: 'accent', marker: 'accent', labelProperty: 'name' },
      viewport: { center: [-8.8, 40], zoom: 6, bounds: [-10.2, 38.2, -7.4, 41.6] },
      basemap: 'world',
      attribution: say('Map: the local Core', '地图：本地 Core'),
      annotations: [
        { featureId: 'porto', title: say('Four nights', '四晚'), detail: say('Near the river.', '靠近河边。') },
        { featureId: 'lisbon', title: say('Six nights', '六晚') },
      ],
    },
  };
}

function mermaid(say: Say): Sample {
  const [ask, cheap, fast] = [say('What matters?', '看重什么？'), say('The price', '价格'), say('The time', '时间')];
  return {
    text: say('How to decide:', '如何选择：'),
    title: say('Train or bus', '火车还是大巴'),
    fallbackText: say('Cheap: the bus. Fast: the train.', '便宜选大巴，快捷选火车。'),
    spec: {
      kind: 'mermaid',
      source: `flowchart LR\n  A[${ask}] -->|${cheap}| B[${say('Bus', '大巴')}]\n  A -->|${fast}| C[${say('Train', '火车')}]`,
    },
  };
}

function svg(say: Say): Sample {
  const label = (x: number, words: string) =>
    `<text x="${x}" y="92" text-anchor="middle" font-size="14">${words}</text>`;
  const bag =
    '<rect x="40" y="20" width="80" height="54" rx="6" fill="#187b92"/><rect x="200" y="34" width="56" height="40" rx="6" fill="#d08a2e"/>';
  return {
    text: say('Bags that you may take:', '可携带的行李：'),
    title: say('Sizes', '尺寸'),
    fallbackText: say('One large bag and one small one.', '一件大行李和一件小行李。'),
    spec: {
      kind: 'svg',
      svg: `<svg width="320" height="110" viewBox="0 0 320 110">${bag}${label(80, '55 × 40 cm')}${label(228, '40 × 30 cm')}</svg>`,
    },
  };
}

export const SAMPLES: Readonly<Record<string, (say: Say) => Sample>> = {
  table,
  chart,
  map,
  mermaid,
  svg,
  calc,
  checklist,
  timeline,
  compare,
  steps,
  form,
  layout,
  group,
  survey,
  ledger,
  trend,
};
