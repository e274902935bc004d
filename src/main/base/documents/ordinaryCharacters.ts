/**
 * The signs that Unicode's normalization leaves as they are or changes to others than a Chinese reader sees, and below
 * them the ordinary characters.
 */
const signs =
  '⺁⺂⺃⺄⺅⺆⺇⺈⺉⺊⺋⺌⺍⺎⺏⺐⺑⺒⺓⺔⺕⺖⺗⺘⺙⺛⺜⺝⺞⺟⺠⺡⺢⺣⺤⺥⺦⺧⺨⺩⺪⺫⺬⺭⺮⺯⺰⺱⺲⺳⺴⺵⺶⺷⺸⺹⺺⺻⺼⺽⺾⺿⻀⻁⻂⻃⻄⻅⻆⻇⻈⻉⻊⻋⻌⻍⻎⻏⻐⻑⻒⻓⻔⻕⻖⻗⻘⻙⻚⻛⻜⻝⻞⻟⻠⻡⻢⻣⻤⻥⻦⻧⻨⻩⻪⻫⻬⻭⻮⻯⻰⻱⻲⻳⼾㬵'
const characters = [
  ...'厂乛乚乙亻冂𠘨刀刂卜㔾小尐兀尣尢𡯂巳幺彑彐忄心扌攵旡日月歺母民氵氺灬爫爬丬牛犭王𤴔目示礻𥫗糹纟罓罒㓁冗𦉫羊𦍌𦍋耂肀聿肉𦥑艹艺艻虎衤覀西见角𧢲讠贝𧾷车辶辷辸邑钅長镸长门𨸏阝雨青韦页风飞食𩙿飠饣𩠐马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀龟户胶',
]

/**
 * Replaces radicals by the ordinary characters that look the same. Browsers write 水 as the radical ⽔ in PDF files, so
 * a search wouldn't find it.
 */
export const withOrdinaryCharacters = (text: string): string =>
  text.replace(
    /[\u2e80-\u2fdf㬵]/g,
    (sign) => characters[signs.indexOf(sign)] ?? sign.normalize('NFKC'), // also changes ㎡ and ①, so it gets only radicals
  )
