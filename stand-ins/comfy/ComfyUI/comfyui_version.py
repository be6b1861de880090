__version__ = "0.3.68"
