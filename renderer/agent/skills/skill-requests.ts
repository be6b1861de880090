// What somebody asks of a skill with one press.
import { putIn } from '../../chat/put-in.ts';

/** Written for the agent, whatever language its user reads. */
export const TRY_SKILL =
  '请在当前项目中试用所选的 Skill。先读取该 Skill 的完整说明与引用文件，按我这次的目标直接执行；创作选择未指定时自行决定，只有无法安全推断的关键材料才询问；执行真实工具与项目写入后再汇报结果，不得只复述说明或伪造完成。';
export const SCRIPT_BY_SKILL =
  '请加载并严格使用所选的 Skill，为当前项目创建一个可直接编辑的剧本：按该 Skill 的流程产出分镜/镜头/台词结构的文本节点，先读取 Skill 说明并询问我本次要产出的具体内容。使用现有的文本节点入口创建，完成后汇报真实节点与内容，不得只复制 Skill 文件或伪造完成。';

export interface SkillRequest {
  /** What its user reads in the place of all that the agent is told. */
  name: string;
  told: readonly string[];
  /** In his own words, or as he would put it. */
  wish?: string;
}

/** Of all skills that stand in a message, the last one counts. */
export const skillRequestText = (skillName: string, { name, told, wish = '' }: SkillRequest): string =>
  `${putIn(name, ...told, `使用 $${skillName}`)} ${wish}`;
