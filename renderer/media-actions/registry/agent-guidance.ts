// What agents are told about the settings of the video tools.
import {
  nativeVideoActionSettingsDefinition,
  nativeVideoActionSettingsSchema,
} from '../../../config/contracts/media/video-action-settings.ts';

/**
 * Each schema is looked up once, when this module loads, so a consumer shares one object. It must
 * not be changed in place.
 */
export const VIDEO_RESIZE_SETTINGS_SCHEMA = nativeVideoActionSettingsSchema('video.resize');
export const VIDEO_SUBTITLE_ACTION_SETTINGS_SCHEMA =
  nativeVideoActionSettingsSchema('video.subtitle-generate');
/** A generation makes a subtitled video of its own; only an action can attach the subtitles to a download. */
export const VIDEO_SUBTITLE_GENERATION_SETTINGS_SCHEMA = withoutSetting(
  VIDEO_SUBTITLE_ACTION_SETTINGS_SCHEMA,
  'subtitleOutput',
);
export const VIDEO_TRACKING_EXPORT_SETTINGS_SCHEMA = nativeVideoActionSettingsSchema('video.tracking-export');

/**
 * The parts are joined without a separator, so each must end with its own punctuation. An action
 * without a definition yields undefined here, which join turns into an empty string.
 */
export const VIDEO_SUBTITLE_GENERATION_GUIDANCE = [
  nativeVideoActionSettingsDefinition('video.subtitle-generate')?.description,
  '有现成字幕文件时传 subtitleAssetId，不再识别语音；未指定 recognizer 时按语言自动选择识别模型。',
  '需要继续修改字幕时用 editable，最终成片用 burn。',
].join('');

/**
 * One instruction per line, since the parts are joined with line breaks. The frame rule traced at
 * 25 fps: frames 10 to 12 give a start of 9/25 = 0.36 and an end of 12/25 = 0.48, a span of 0.12
 * seconds, which is three frames.
 */
export const VIDEO_REGION_REPAIR_GUIDANCE = [
  '裁出商品或人物、修改后贴回：选择声明了 cropped-reference 的编辑方式；固定矩形选区、提示词和时间范围由同一动作沿用。',
  '画面按项目帧率换算：从第 N 帧（自 1 计）到第 M 帧（含）即 eraseStartTime=(N-1)/fps、eraseEndTime=M/fps。',
  '先查看项目中的源片段和选区，只提交一次，再读回合成结果。',
  '视频工具栏中的局部修补（局部修补、模型局部修补、选区 LaMa 修补）直接用 video.edit，actionId 为 "video.erase-subtitle"，settings 的 eraseMode 为 "inpaint"，以 sourceNodeId 和 expectedSourceAssetId 绑定当前源；派生视频已有的效果（如调色）会保留，不要换成上游的原始片段。',
  '选区字段 eraseRegionX、eraseRegionY、eraseRegionWidth、eraseRegionHeight 为百分比；时间字段 eraseStartTime、eraseEndTime 为秒，是半开区间；可只处理一帧原生画面而保留整段视频。',
  '按提示词替换内容时，仍用同一个 video.edit 动作，加上 repairEngine "model"、prompt 和 annotationSelection（共用的矩形、画笔或同色选区）；annotationTrackingMode 为 "static" 时选区固定在画面，为 "sam3" 时跟随对象；annotationAtSec 是真实参考帧的秒数；分割依赖按已保存的设置准备，不得用处理器的 video.track-composite 代替；它经由已配置且声明此动作的兼容视频模型执行，不得把提示词交给会忽略它的 LaMa。',
  '沿用同一动作已保存的方案时，完全省略 settings（不是传空对象），由宿主沿用完整的已存方案；不得抄写预览或被截断的 settings、annotationSelection 或 maskStrokes，也不得因为没有返回点坐标就重画或改动选区、区域、跟踪方式、参考时间和模型参数。',
  '只改提示词时，已存方案的其余部分也必须保留；读不到完整的已存选区时，保持现状并报告缺口，不得用截断的对象覆盖设置。',
  '省略 settings 沿用方案时，不需要先做 video.frame、image.erase 或重新合成。',
  '失败或结果未知后按用户要求停下；没有错误原文时不猜测分支，也不换设置重发。',
  '字幕消除中，"subtitle" 是文字检测与修补，"region" 是简单插值，"track" 只删除字幕轨；它们都不能代替模型选区修补。',
].join('\n');

/**
 * Returns a copy and leaves the given schema as it was, because the action's own schema still has
 * to offer the setting. It has to stay a function declaration: the constant above calls it while
 * the module is still loading, which works through hoisting.
 */
function withoutSetting(schema: Readonly<Record<string, unknown>>, name: string): Record<string, unknown> {
  const { [name]: _, ...properties } = schema.properties as Record<string, unknown>;
  // The whole allOf goes, not just the part about the removed setting, so rules in it between
  // other settings are lost in the copy too. Other keywords stay untouched.
  const { allOf: __, ...others } = schema;
  return { ...others, properties };
}
