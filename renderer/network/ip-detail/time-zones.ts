/** A zone's name with its present offset: "Asia/Shanghai (UTC+8)", or in Chinese "亚洲/上海（UTC+8）". */
export function formatTimezone(zone: string, language: string): string {
  const [area, city] = zone.split("/");
  if (!area || !city) return zone;
  const offset = timezoneOffsetLabel(zone);
  if (!language.startsWith("zh")) return offset ? `${zone} (${offset})` : zone;
  const name = `${chineseName(TZ_REGIONS, area) ?? area}/${chineseName(TZ_CITIES, city) ?? city.replaceAll("_", " ")}`;
  return offset ? `${name}（${offset}）` : name;
}

function timezoneOffsetLabel(timeZone: string): string | undefined {
  try {
    const parts = new Intl.DateTimeFormat("en-US", { timeZone, timeZoneName: "shortOffset" }).formatToParts();
    return parts.find(({ type }) => type === "timeZoneName")?.value.replace("GMT", "UTC");
  } catch {
    return undefined; // a zone that the browser does not know
  }
}

const chineseName = (names: Record<string, string>, name: string) =>
  Object.hasOwn(names, name) ? names[name] : undefined;

const TZ_REGIONS = {
  Asia: "亚洲",
  America: "美洲",
  Europe: "欧洲",
  Australia: "澳洲",
  Pacific: "太平洋",
  Africa: "非洲",
  Antarctica: "南极洲",
  Atlantic: "大西洋",
  Indian: "印度洋",
};

const TZ_CITIES = {
  Shanghai: "上海",
  Beijing: "北京",
  Hong_Kong: "香港",
  Taipei: "台北",
  Tokyo: "东京",
  Seoul: "首尔",
  Singapore: "新加坡",
  Bangkok: "曼谷",
  Dubai: "迪拜",
  Kolkata: "加尔各答",
  Karachi: "卡拉奇",
  Jakarta: "雅加达",
  Ho_Chi_Minh: "胡志明市",
  Manila: "马尼拉",
  Kuala_Lumpur: "吉隆坡",
  Riyadh: "利雅得",
  Tehran: "德黑兰",
  Istanbul: "伊斯坦布尔",
  Almaty: "阿拉木图",
  Novosibirsk: "新西伯利亚",
  Vladivostok: "海参崴",
  Urumqi: "乌鲁木齐",
  Chongqing: "重庆",
  Harbin: "哈尔滨",
  Kathmandu: "加德满都",
  London: "伦敦",
  Paris: "巴黎",
  Berlin: "柏林",
  Moscow: "莫斯科",
  Rome: "罗马",
  Madrid: "马德里",
  Amsterdam: "阿姆斯特丹",
  Stockholm: "斯德哥尔摩",
  Vienna: "维也纳",
  Zurich: "苏黎世",
  Warsaw: "华沙",
  Prague: "布拉格",
  Budapest: "布达佩斯",
  Bucharest: "布加勒斯特",
  Helsinki: "赫尔辛基",
  Athens: "雅典",
  Lisbon: "里斯本",
  Dublin: "都柏林",
  Copenhagen: "哥本哈根",
  Brussels: "布鲁塞尔",
  Oslo: "奥斯洛",
  Kiev: "基辅",
  Minsk: "明斯克",
  New_York: "纽约",
  Chicago: "芝加哥",
  Los_Angeles: "洛杉矶",
  Denver: "丹佛",
  Phoenix: "凤凰城",
  Dallas: "达拉斯",
  Houston: "休斯顿",
  Seattle: "西雅图",
  Miami: "迈阿密",
  Toronto: "多伦多",
  Vancouver: "温哥华",
  Montreal: "蒙特利尔",
  Sao_Paulo: "圣保罗",
  Buenos_Aires: "布宜诺斯艾利斯",
  Mexico_City: "墨西哥城",
  Lima: "利马",
  Bogota: "波哥大",
  Santiago: "圣地亚哥",
  Havana: "哈瓦那",
  Anchorage: "安克雷奇",
  Honolulu: "檀香山",
  Sydney: "悉尼",
  Melbourne: "墨尔本",
  Perth: "珀斯",
  Brisbane: "布里斯班",
  Auckland: "奥克兰",
  Cairo: "开罗",
  Lagos: "拉各斯",
  Johannesburg: "约翰内斯堡",
  Nairobi: "内罗毕",
  Casablanca: "卡萨布兰卡",
};
