"""This file makes it a package that comes before the old one of the same name, which slack-sdk brings along."""
