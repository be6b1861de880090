import argparse


class Config:
    device = "cpu"

    def __init__(self):
        argparse.ArgumentParser().parse_args()
