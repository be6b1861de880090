from .inference.qwen3_tts_model import Qwen3TTSModel
